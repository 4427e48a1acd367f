import { outputCredit } from '#contract/ssh/session.ts';
import { createTerminalModes } from './terminal-modes.ts';

/** Passes output on as fast as it is drawn; the sender waits meanwhile. */
export interface OutputFlow {
  /** `bytes` is what the text took on the line. */
  push(text: string, bytes: number): void;
  acknowledge(characters: number): void;
  /** Sequences that bring a fresh terminal into the modes that it has after all output so far. */
  modes(): string;
  /** The sender changes: what is held won't make the former one wait. */
  release(): void;
  /** Hands over all that is still held, whatever the credit: nothing can follow. */
  finish(): void;
}

/** Without any acknowledgement for so long, nobody looks: a locked screen must not stop a build. */
const patience = 10_000;
const keptCharacters = 1_048_576;
const longestPiece = 65_536;
/** With so much still to draw, a page gains nothing from more at once, and each message costs it time. */
const enoughToDraw = 131_072;

export function createOutputFlow(emit: (text: string) => void, taken: (bytes: number) => void): OutputFlow {
  const modes = createTerminalModes();
  let held: string[] = [];
  let heldCharacters = 0;
  let untaken = 0;
  let undrawn = 0;
  let timer: NodeJS.Timeout | undefined;
  let state: 'flowing' | 'waiting' | 'reading on' = 'flowing';
  let lost = false;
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

  function forgetOldest() {
    while (heldCharacters - (held[0] as string).length >= keptCharacters) {
      const oldest = held.shift() as string;
      heldCharacters -= oldest.length;
      modes.follow(oldest);
      lost = true;
    }
  }

  function pass() {
    scheduled = false;
    if (state !== 'flowing' || !heldCharacters) return;
    const text = held.join('');
    // Taken first: whoever hears a piece may acknowledge it at once, which leads here again.
    held = [];
    heldCharacters = 0;
    let from = 0;
    while (from < text.length && undrawn < outputCredit) {
      const piece = cut(text, from, Math.min(longestPiece, outputCredit - undrawn));
      if (!piece) break;
      from += piece.length;
      undrawn += piece.length;
      modes.follow(piece);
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
    timer = setTimeout(() => {
      state = 'reading on';
      forgetOldest();
      takeAll();
    }, patience);
  }

  function resume() {
    clearTimeout(timer);
    state = 'flowing';
    if (lost) startAfresh();
    pass();
  }

  /** The terminal has missed some output: reset it, and bring it into the modes of the program that runs there. */
  function startAfresh() {
    const text = held.join('');
    const excess = Math.max(0, text.length - keptCharacters);
    // What is left may begin within a sequence or a character.
    const lineEnd = text.indexOf('\n', excess) + 1;
    const start = lineEnd && lineEnd < excess + 4096 ? lineEnd : excess;
    modes.follow(text.slice(0, start));
    held = [`\x1bc${modes}${text.slice(start)}`];
    heldCharacters = (held[0] as string).length;
    lost = false;
  }

  return {
    push(text, bytes) {
      hold(text);
      untaken += bytes;
      if (state === 'reading on') {
        forgetOldest();
        takeAll();
      } else if (!scheduled && !mayGather()) {
        // Packets that arrive together travel on together.
        scheduled = true;
        queueMicrotask(pass);
      }
    },
    acknowledge(characters) {
      undrawn = Math.max(0, undrawn - characters);
      if (state === 'flowing') pass();
      else if (undrawn <= outputCredit / 2) resume();
      else if (state === 'waiting') wait();
    },
    modes() {
      const last = createTerminalModes();
      for (const text of [modes.toString(), ...held]) last.follow(text);
      return last.toString();
    },
    release: takeAll,
    finish() {
      undrawn = Number.NEGATIVE_INFINITY;
      resume();
    },
  };
}

/** At most `length` units that don't end within a character. */
function cut(text: string, from: number, length: number): string {
  const last = text.charCodeAt(from + length - 1);
  const splits = last >= 0xd800 && last < 0xdc00 && from + length < text.length;
  return text.slice(from, from + length - (splits ? 1 : 0));
}
