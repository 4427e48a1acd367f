import { type KeyboardEvent, useEffect, useRef } from 'react';
import { hasOnScreenKeyboard } from '#platform/page/keyboard.ts';
import { belongsToInputMethod } from './belongs-to-input-method.ts';
import { PageScroll, type PageScrollProps } from './page-scroll.tsx';

interface FormScrollProps extends Pick<PageScrollProps, 'contentContainerStyle' | 'children'> {
  /** What Save does. Null while it can't. */
  onEnter: (() => void) | null;
}

/** The fields of a form, on a page or in a sheet. */
export function FormScroll({ onEnter, ...content }: FormScrollProps) {
  const latest = useRef(onEnter);
  useEffect(() => {
    latest.current = onEnter;
  }, [onEnter]);

  /** In a field of one line it saves. A phone's return key goes from field to field, and puts the keyboard away after the last. */
  const enter = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' || event.defaultPrevented || belongsToInputMethod(event)) return;
    // A switch that got the focus now would take the same key as its own.
    const fields = [
      ...event.currentTarget.querySelectorAll<HTMLInputElement>(
        'input:not([type=radio], [type=checkbox]):enabled',
      ),
    ];
    const index = fields.indexOf(event.target as HTMLInputElement);
    const field = fields[index];
    if (!field) return;
    const next = fields[index + 1];
    if (latest.current && !hasOnScreenKeyboard()) {
      // What is typed into some fields counts once they are left.
      field.blur();
      field.focus();
      setTimeout(() => latest.current?.());
    } else if (next) next.focus();
    else field.blur();
  };
  return <PageScroll contentWidth="form" onKeyDown={enter} {...content} />;
}
