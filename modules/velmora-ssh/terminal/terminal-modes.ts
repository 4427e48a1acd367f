// Which modes programs have switched on (bracketed paste, mouse, the alternate screen), so that a terminal can be
// reset without breaking the program that runs in it.

export interface TerminalModes {
  follow(output: string): void;
  /** Sequences that bring a fresh terminal into these modes. */
  toString(): string;
}

export function createTerminalModes(): TerminalModes {
  const modes = new Map<string, string>();
  let unfinished = '';
  return {
    follow(output) {
      // Most of a flood is plain text.
      if (!unfinished && !output.includes('\x1b')) return;
      const text = unfinished + output;
      for (const [sequence, numbers, action] of text.matchAll(changes)) {
        if (sequence === '\x1bc') modes.clear();
        else if (!numbers) modes.set('keypad', sequence);
        else
          for (const mode of numbers.split(';'))
            if (mode.length <= 4) modes.set(mode, `\x1b[?${mode}${action}`);
      }
      const last = text.lastIndexOf('\x1b');
      const rest = last < 0 || text.length - last > longestSequence ? '' : text.slice(last);
      unfinished = beginning.test(rest) ? rest : '';
    },
    toString: () => [...modes.values()].join(''),
  };
}

/** A program has the screen to itself, and the lines before are out of sight. */
export const isFullScreen = (modes: string): boolean => otherScreen.test(modes);

/** One that never ends must not be kept, and looked at anew with all that follows. */
const longestSequence = 64;

// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences begin with one
const otherScreen = /\x1b\[\?(1049|1047|47)h/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: as above
const changes = /\x1b(?:\[\?([\d;]{1,60})([hl])|[=>c])/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: as above
const beginning = /^\x1b(\[(\?[\d;]*)?)?$/;
