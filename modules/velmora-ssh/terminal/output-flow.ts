import { outputCredit } from '#contract/ssh/session.ts';
import type { DrawnScreen } from '#modules/velmora-ssh/screens/draw-screen.ts';
import type { KeptScreen } from '#modules/velmora-ssh/screens/kept-screen.ts';
import { createTerminalModes } from './terminal-modes.ts';

/** Passes output on as fast as it is drawn; the sender waits meanwhile (flow control, backpressure). */
export interface OutputFlow {
  /** `bytes` is what the text took on the line. */
  push(text: string, bytes: number): void;
  acknowledge(characters: number): void;
  /** Nobody looks any more: the screen takes all output, and the sender no longer waits. */
  leave(): void;
  /** Shows the screen anew, and goes on with the output from there. */
  show(): Promise<void>;
  /** Sequences that bring a fresh terminal into the modes that it has after all output so far. */
  modes(): string;
  /** The sender changes: what is held won't make the former one wait. */
  release(): void;
  /** Hands over all that is still held, whatever the credit: nothing can follow. */
  finish(): Promise<void>;
}

export interface OutputFlowOptions {
  /** Keeps what has been passed on. */
  screen: KeptScreen;
  emit(text: string): void;
  emitScreen(screen: DrawnScreen): void;
  taken(bytes: number): void;
}

/** Without any acknowledgement for so long, nobody looks: a locked phone must not stop a build. */
const patience = 10_000;
const longestPiece = 65_536;
/** With so much still to draw, a page gains nothing from more at once, and each message costs it time. */
const enoughToDraw = 131_072;

export function createOutputFlow({ screen, emit, emitScreen, taken }: OutputFlowOptions): OutputFlow {
  let held: string[] = [];
  let heldCharacters = 0;
  let untaken = 0;
  let undrawn = 0;
  let timer: NodeJS.Timeout | undefined;
  let state: 'flowing' | 'waiting' | 'unseen' | 'showing' = 'flowing';
  let showing = Promise.resolve();
  let scheduled = false;

  function hold(text: string) {
    // Joined, so that a program that writes single characters doesn't fill the memory with pieces.
    if (held.length && (held.at(-1) as string).length < 16_384) held[held.length - 1] += text;
    else held.push(text);
    heldCharacters += text.length;
  }

  /** The next acknowledgement sends it on, if not more output. */
  const mayGather = () => undrawn >= enoughToDraw && undrawn < outputCredit && heldCharacters < longestPiece;

  function takeAll() {
    if (untaken) taken(untaken);
    untaken = 0;
  }

  /** First of all, for whoever hears a piece may acknowledge it at once, which leads here again. */
  function takeHeld(): string {
    const text = held.join('');
    held = [];
    heldCharacters = 0;
    return text;
  }

  function pass() {
    scheduled = false;
    if (state !== 'flowing' || !heldCharacters) return;
    const text = takeHeld();
    let from = 0;
    while (from < text.length && undrawn < outputCredit) {
      const piece = cut(text, from, Math.min(longestPiece, outputCredit - undrawn));
      if (!piece) break;
      from += piece.length;
      undrawn += piece.length;
      screen.add(piece);
      emit(piece);
    }
    if (from < text.length) {
      held.unshift(text.slice(from));
      heldCharacters += text.length - from;
    }
    if (heldCharacters) wait();
    else takeAll();
  }

  function wait() {
    state = 'waiting';
    clearTimeout(timer);
    timer = setTimeout(leave, patience);
  }

  function leave() {
    clearTimeout(timer);
    state = 'unseen';
    passUnseen();
  }

  function passUnseen() {
    if (heldCharacters) screen.add(takeHeld());
    takeAll();
  }

  async function show() {
    leave();
    state = 'showing';
    // The output that comes meanwhile waits: it belongs behind the screen.
    const drawing = screen.read().then((drawn) => {
      // Left or shown anew meanwhile.
      if (showing !== drawing) return;
      state = 'flowing';
      undrawn = drawn.text.length - drawn.above;
      emitScreen(drawn);
      pass();
    });
    showing = drawing;
    await drawing;
  }

  return {
    push(text, bytes) {
      hold(text);
      untaken += bytes;
      if (state === 'unseen') passUnseen();
      else if (!scheduled && !mayGather()) {
        // Packets that arrive together travel on together.
        scheduled = true;
        queueMicrotask(pass);
      }
    },
    acknowledge(characters) {
      undrawn = Math.max(0, undrawn - characters);
      if (state === 'flowing') pass();
      else if (state === 'waiting' && undrawn > outputCredit / 2) wait();
      else if (state === 'waiting') {
        clearTimeout(timer);
        state = 'flowing';
        pass();
      } else if (state === 'unseen' && undrawn <= outputCredit / 2) void show();
    },
    leave() {
      showing = Promise.resolve();
      leave();
    },
    show,
    modes() {
      const last = createTerminalModes();
      for (const text of [screen.modes(), ...held]) last.follow(text);
      return last.toString();
    },
    release: takeAll,
    async finish() {
      // A page that was away has missed the end.
      if (state === 'unseen') await show();
      await showing;
      clearTimeout(timer);
      state = 'flowing';
      undrawn = Number.NEGATIVE_INFINITY;
      pass();
    },
  };
}

/** At most `length` units that don't end within a character. */
function cut(text: string, from: number, length: number): string {
  const last = text.charCodeAt(from + length - 1);
  const splits = last >= 0xd800 && last < 0xdc00 && from + length < text.length;
  return text.slice(from, from + length - (splits ? 1 : 0));
}
