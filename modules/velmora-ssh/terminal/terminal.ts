import type { BackspaceMode, TerminalEncoding } from '../../../contract/ssh/connection.ts';
import type { TerminalSize } from '../../../contract/terminal-size.ts';
import { createOutputFlow } from './output-flow.ts';
import type { TerminalLine } from './terminal-line.ts';
import { createTextDecoder, encodeText } from './text-encoding.ts';

/** A session's terminal. What it is connected to may change while it is in use. */
export interface Terminal {
  size(): TerminalSize;
  /** Output, input and size go over this line from now on; the one before waits. */
  connect(line: TerminalLine): void;
  /** Input before the first line is kept for it. */
  write(text: string): void;
  resize(size: TerminalSize): void;
  acknowledge(characters: number): void;
  /** Shows all output that is still held back. */
  finish(): void;
}

export interface TerminalOptions {
  size: TerminalSize;
  encoding: TerminalEncoding;
  backspaceMode: BackspaceMode;
  emit(text: string): void;
}

export function createTerminal({ size, encoding, backspaceMode, emit }: TerminalOptions): Terminal {
  let line: TerminalLine | null = null;
  let early: Buffer[] = [];
  const flow = createOutputFlow(emit, (bytes) => line?.taken(bytes));
  return {
    size: () => size,
    connect(next) {
      line?.read(null);
      flow.release();
      line = next;
      const decode = createTextDecoder(encoding);
      next.read((bytes) => flow.push(decode(bytes), bytes.length));
      next.resize(size);
      for (const bytes of early) next.write(bytes);
      early = [];
    },
    write(text) {
      const bytes = encodeText(backspaceMode === 'ctrl_h' ? text.replaceAll('\x7f', '\b') : text, encoding);
      if (line) line.write(bytes);
      else early.push(bytes);
    },
    resize(next) {
      size = next;
      line?.resize(next);
    },
    acknowledge: flow.acknowledge,
    finish: flow.finish,
  };
}
