import iconv from 'iconv-lite';
import type { TerminalEncoding } from '#contract/ssh/connection.ts';

/** Keeps a character that is split over two packets until its rest has come. */
export function createTextDecoder(encoding: TerminalEncoding): (bytes: Buffer) => string {
  const decoder = new TextDecoder(encoding, { ignoreBOM: true });
  return (bytes) => decoder.decode(bytes, { stream: true });
}

export function encodeText(text: string, encoding: TerminalEncoding): Buffer {
  return encoding === 'gbk' ? iconv.encode(text, 'gbk') : Buffer.from(text);
}
