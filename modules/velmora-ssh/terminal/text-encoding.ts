import iconv from 'iconv-lite';
import type { TerminalEncoding } from '#contract/ssh/connection.ts';

/** Keeps a character that is split over two packets until its rest has come. */
export function createTextDecoder(encoding: TerminalEncoding): (bytes: Buffer) => string {
  const decoder = new TextDecoder(encoding, { ignoreBOM: true });
  return (bytes) => decoder.decode(bytes, { stream: true });
}

export const decodeText = (bytes: Buffer, encoding: TerminalEncoding): string =>
  createTextDecoder(encoding)(bytes);

/**
 * A server gets the letters that were typed. "gb18030" writes them as GBK does and has all others too, where GBK would put a
 * "?" in their place, which a shell takes for any letter.
 */
export function encodeText(text: string, encoding: TerminalEncoding): Buffer {
  return encoding === 'gbk' ? iconv.encode(text.toWellFormed(), 'gb18030') : Buffer.from(text);
}
