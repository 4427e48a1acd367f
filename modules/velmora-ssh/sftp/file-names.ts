import type { TerminalEncoding } from '#contract/ssh/connection.ts';
import { encodeText } from '#modules/velmora-ssh/terminal/text-encoding.ts';

/** Names of files are bytes on the server and text in the app. Each name comes back as the bytes it was. */
export interface FileNames {
  decode(name: Buffer): string;
  encode(path: string): Buffer;
}

/**
 * Stands for the byte 0 of a name that is no text in the server's encoding. These characters belong to nobody,
 * and unlike halves of a surrogate pair they survive databases and addresses.
 */
const firstMark = 0xef00;
const mark = /[\uef80-\uefff]/;

export function createFileNames(encoding: TerminalEncoding): FileNames {
  const decoder = new TextDecoder(encoding, { fatal: true, ignoreBOM: true });

  function encode(path: string): Buffer {
    if (!mark.test(path)) return encodeText(path, encoding);
    const parts = path.split(/([\uef80-\uefff])/);
    return Buffer.concat(
      parts.map((part) =>
        mark.test(part) ? Buffer.from([part.charCodeAt(0) - firstMark]) : encodeText(part, encoding),
      ),
    );
  }

  return {
    encode,
    decode(name) {
      try {
        const text = decoder.decode(name);
        if (!mark.test(text) && encode(text).equals(name)) return text;
      } catch {
        // no text in this encoding
      }
      return markBytes(name);
    },
  };
}

/** By way of a buffer: a server may send a megabyte of such names at once. */
function markBytes(name: Buffer): string {
  const units = Buffer.alloc(2 * name.length);
  for (let index = 0; index < name.length; index++) {
    const byte = name[index] as number;
    units.writeUInt16LE(byte < 0x80 ? byte : firstMark + byte, 2 * index);
  }
  return units.toString('utf16le');
}
