import { type Ref, useEffectEvent, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import type {
  TerminalViewCommands,
  TerminalViewEvents,
  TerminalViewProperties,
} from '#contract/terminal-view.ts';
import { TerminalView } from '#modules/velmora-terminal/terminal-view.ts';
import { useOutputHighlighter } from '#terminal/use-output-highlighter.ts';
import { OutputPump } from './output-pump.ts';
import styles from './terminal-native-view.module.css';

export interface TerminalViewHandle {
  view: Omit<TerminalViewCommands, 'write' | 'replay'>;
  output: Pick<OutputPump, 'write' | 'clear'>;
}

interface TerminalNativeViewProps {
  ref: Ref<TerminalViewHandle | null>;
  properties: TerminalViewProperties;
  events: Partial<TerminalViewEvents>;
}

/** A terminal with the output that waits for it. It never takes the focus unasked. */
export function TerminalNativeView({ ref, properties, events }: TerminalNativeViewProps) {
  const container = useRef<HTMLDivElement>(null);
  const handle = useRef<{ view: TerminalView; output: OutputPump }>(null);
  const highlighter = useOutputHighlighter();
  const open = useEffectEvent((element: HTMLElement) => new TerminalView(element, properties, events));

  useLayoutEffect(() => {
    if (!container.current) return;
    const view = open(container.current);
    const output = new OutputPump(view, highlighter);
    handle.current = { view, output };
    return () => {
      output.stop();
      view.dispose();
    };
  }, [highlighter]);
  useLayoutEffect(() => handle.current?.view.update(properties, events), [properties, events]);
  useImperativeHandle<TerminalViewHandle | null, TerminalViewHandle | null>(ref, () => handle.current, []);

  return <div ref={container} className={styles.container} />;
}
