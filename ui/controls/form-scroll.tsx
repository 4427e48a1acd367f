import { PageScroll, type PageScrollProps } from './page-scroll.tsx';
import { useUnsavedInput } from './use-unsaved-input.ts';

type FormScrollProps = Pick<PageScrollProps, 'contentContainerStyle' | 'children'>;

/** The fields of a form, on a page or in a sheet. */
export function FormScroll(props: FormScrollProps) {
  return (
    <PageScroll
      contentWidth="form"
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) focusNextField(event.currentTarget);
      }}
      {...useUnsavedInput()}
      {...props}
    />
  );
}

/** The return key goes from field to field and puts the keyboard away after the last. */
function focusNextField(form: HTMLElement): void {
  // A switch that got the focus now would take the same key as its own.
  const fields = [
    ...form.querySelectorAll<HTMLInputElement>('input:not([type=radio], [type=checkbox]):enabled'),
  ];
  const index = fields.indexOf(document.activeElement as HTMLInputElement);
  if (index < 0) return;
  const next = fields[index + 1];
  if (next) next.focus();
  else fields[index]?.blur();
}
