import type { EditorCalls, EditorEvents, EditorMessage } from './page/editor-protocol.ts';

/** The editor in its frame. */
export interface Editor {
  call<Name extends keyof EditorCalls>(
    name: Name,
    ...args: Parameters<EditorCalls[Name]>
  ): Promise<Awaited<ReturnType<EditorCalls[Name]>>>;
  /** What is typed goes to the frame. */
  focus(): void;
  /** Calls that wait for an answer fail with the given reason. */
  close(reason?: Error): void;
}

export type EditorListeners = { [Name in keyof EditorEvents]: (data: EditorEvents[Name]) => void };

/**
 * Talks with the page that the frame has loaded. Only that page gets the other end of the line, so nobody else can say
 * anything here.
 */
export function connectEditor(frame: HTMLIFrameElement, listeners: EditorListeners): Editor {
  const { port1: port, port2 } = new MessageChannel();
  const answers = new Map<number, PromiseWithResolvers<unknown>>();
  let lastCall = 0;

  port.onmessage = ({ data }: MessageEvent<EditorMessage>) => {
    if ('event' in data) return (listeners[data.event] as (data: unknown) => void)(data.data);
    if (!('answer' in data)) return;
    const waiting = answers.get(data.answer);
    answers.delete(data.answer);
    if (data.error === undefined) waiting?.resolve(data.value);
    else waiting?.reject(new Error(data.error));
  };
  // The frame's origin has no name.
  frame.contentWindow?.postMessage(null, '*', [port2]);

  return {
    call(name, ...args) {
      const answer = Promise.withResolvers<unknown>();
      answers.set(++lastCall, answer);
      port.postMessage({ call: lastCall, name, args } satisfies EditorMessage);
      return answer.promise as Promise<never>;
    },
    focus: () => frame.focus(),
    close(reason) {
      port.close();
      if (reason) for (const waiting of answers.values()) waiting.reject(reason);
    },
  };
}
