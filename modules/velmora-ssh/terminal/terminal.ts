import type { BackspaceMode, TerminalEncoding } from '#contract/ssh/connection.ts';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { createOutputFlow, type OutputFlow, type OutputFlowOptions } from './output-flow.ts';
import type { TerminalLine } from './terminal-line.ts';
import { isFullScreen } from './terminal-modes.ts';
import { createTextDecoder, encodeText } from './text-encoding.ts';

/** A session's terminal. What it is connected to may change while it is in use. */
export interface Terminal extends Pick<OutputFlow, 'acknowledge' | 'leave' | 'show' | 'finish'> {
  size(): TerminalSize;
  /** The line of the user's shell: output, input and size go over it from now on. */
  connect(line: TerminalLine): void;
  /**
   * Shows a program that speaks UTF-8 in front of the shell, which waits. The returned function brings the shell
   * back as it was.
   */
  cover(line: TerminalLine): () => void;
  /** What the user types. Input before the first line is kept for it. */
  write(text: string): void;
  /** From the first key on, for good: its user takes it for a terminal, which ends with its shell. */
  isTypedInto(): boolean;
  isFullScreen(): boolean;
  /** Whether the user has just entered what may end a shell, such as "exit". */
  hasJustEntered(): boolean;
  /** The same for the shell, also when a program covers it. */
  writeToShell(text: string): void;
  resize(size: TerminalSize): void;
  /**
   * Another session has been shown here: its text stays, and what its programs have switched on ends. `notes`: what the app
   * has to say below that text.
   */
  followOn(notes: string): void;
}

export interface TerminalOptions {
  size: TerminalSize;
  encoding: TerminalEncoding;
  backspaceMode: BackspaceMode;
  output: Omit<OutputFlowOptions, 'taken'>;
}

interface Program {
  line: TerminalLine;
  decode(bytes: Buffer): string;
}

/** In milliseconds. */
const timeToExit = 3000;
/** Ctrl-D. */
const endOfInput = '\x04';

export function createTerminal({ size, encoding, backspaceMode, output }: TerminalOptions): Terminal {
  let shell: Program | null = null;
  let front: Program | null = null;
  let shown: Program | null = null;
  let early: Buffer[] = [];
  let isTypedInto = false;
  let enteredAt = Number.NEGATIVE_INFINITY;
  const flow = createOutputFlow({ ...output, taken: (bytes) => shown?.line.taken(bytes) });

  function show(next: Program | null) {
    shown?.line.read(null);
    flow.release();
    shown = next;
    next?.line.read((bytes) => flow.push(next.decode(bytes), bytes.length));
    next?.line.resize(size);
  }

  function writeToShell(text: string) {
    const bytes = encodeText(backspaceMode === 'ctrl_h' ? text.replaceAll('\x7f', '\b') : text, encoding);
    if (shell) shell.line.write(bytes);
    else early.push(bytes);
  }

  return {
    size: () => size,
    connect(line) {
      shell = { line, decode: createTextDecoder(encoding) };
      if (!front) show(shell);
      for (const bytes of early) line.write(bytes);
      early = [];
    },
    cover(line) {
      const program = { line, decode: createTextDecoder('utf-8') };
      const modes = flow.modes();
      flow.push(otherScreen, 0);
      front = program;
      show(program);
      return () => {
        if (front !== program) return;
        front = null;
        flow.push(`${normalScreen}${plainModes}${modes}`, 0);
        show(shell);
        if (shell && isFullScreen(modes)) redraw(shell.line, () => size);
      };
    },
    write(text) {
      isTypedInto = true;
      if (['\r', '\n', endOfInput].some((key) => text.includes(key))) enteredAt = performance.now();
      if (front) front.line.write(Buffer.from(text));
      else writeToShell(text);
    },
    isTypedInto: () => isTypedInto,
    isFullScreen: () => isFullScreen(flow.modes()),
    hasJustEntered: () => performance.now() - enteredAt < timeToExit,
    writeToShell,
    resize(next) {
      size = next;
      output.screen.resize(next);
      shown?.line.resize(next);
    },
    followOn(notes) {
      // The prompt may still stand there, as tmux has covered it.
      const below = isFullScreen(flow.modes()) ? `${normalScreen}\r\n` : '';
      flow.push(`${below}${plainModes}${plainLines}${notes}`, 0);
    },
    acknowledge: flow.acknowledge,
    leave: flow.leave,
    show: flow.show,
    finish: flow.finish,
  };
}

const otherScreen = '\x1b[?1049h\x1b[2J\x1b[H';
/** Back to the text and the cursor from before. */
const normalScreen = '\x1b[?1049l';
/** Without the colours, keys and mouse reports of another program. */
const plainModes = '\x1b[m\x1b(B\x0f\x1b>\x1b[?1;1000;1002;1003;1004;1005;1006;2004l\x1b[?7;25h';
/** Lines are written over the whole screen, and over what stands there. */
const plainLines = '\x1b7\x1b[r\x1b[?6l\x1b8\x1b[4l';

/** A full-screen program draws anew when its size changes. Two changes at once would look like none. */
function redraw(line: TerminalLine, size: () => TerminalSize): void {
  line.resize({ ...size(), rows: size().rows + 1 });
  setTimeout(() => line.resize(size()), 100);
}
