import type { TerminalLine } from './terminal-line.ts';

const [interruptKey, endKey, emptyKey] = ['\x03', '\x04', '\x15'];
const erases = /[\b\x7f]/;
/** Arrows and the like, and what a terminal tells about itself. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences begin with one
const sequences = /\x1b(?:[[O][\d;?>]*[@-~]|[P\]][^\x07\x1b]*(?:\x07|\x1b\\)|.)/g;
/** A character of UTF-8 takes up to four bytes. */
const lastCharacter = /[\0-\x7f\xc0-\xff][\x80-\xbf]*$/;

interface ShellInput {
  interrupt(): void;
  end(): void;
}

/**
 * For a shell that the server gives no terminal. Nothing there shows what is typed, takes a letter back or knows the Enter
 * key, so all this happens here, and whole lines go there.
 */
export function withoutTerminal(shell: TerminalLine, { interrupt, end }: ShellInput): TerminalLine {
  let typed = '';
  let reader: ((bytes: Buffer) => void) | null = null;
  const show = (text: string) => reader?.(Buffer.from(text.replaceAll('\n', '\r\n'), 'latin1'));
  const enter = (key: string): string => {
    if (key === interruptKey) {
      // It ends the shell with what runs there: half a line is only dropped.
      if (!typed) interrupt();
      typed = '';
      return '^C\n';
    }
    if (key === endKey) {
      if (!typed) end();
      return '';
    }
    if (key === emptyKey) {
      const shown = typed && '^U\n';
      typed = '';
      return shown;
    }
    if (erases.test(key)) {
      const { length } = typed;
      typed = typed.replace(lastCharacter, '');
      const columns = length - typed.length > 2 ? 2 : Math.min(1, length);
      return '\b \b'.repeat(columns);
    }
    if (/[\r\n]/.test(key)) {
      shell.write(Buffer.from(`${typed}\n`, 'latin1'));
      typed = '';
      return '\n';
    }
    // All others edit a line in ways that nothing here knows: the shell would take them for letters.
    if (key < ' ' && key !== '\t') return '';
    typed += key;
    return key;
  };
  return {
    ...shell,
    read(listener) {
      reader = listener;
      shell.read(listener && ((bytes) => show(bytes.toString('latin1'))));
    },
    write(bytes) {
      const keys =
        bytes
          .toString('latin1')
          .replace(sequences, '')
          .match(/\r\n|[\s\S]/g) ?? [];
      show(keys.map(enter).join(''));
    },
    resize() {},
  };
}
