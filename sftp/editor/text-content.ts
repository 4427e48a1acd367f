import { AppError } from '#core/errors/app-error.ts';

/** A text file as the editor takes it. Its text and mark together are the file, byte for byte. */
export interface TextContent {
  text: string;
  hasByteOrderMark: boolean;
}

const mark = '\ufeff';

/** Refuses whatever would come back changed. */
export function decodeText(base64: string): TextContent {
  const bytes = Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));
  if (bytes.includes(0)) throw new AppError('sftp:screen.binaryFile');
  let text: string;
  try {
    text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new AppError('sftp:screen.otherEncoding');
  }
  const hasByteOrderMark = text.startsWith(mark);
  return { text: hasByteOrderMark ? text.slice(1) : text, hasByteOrderMark };
}

export function encodeText({ text, hasByteOrderMark }: TextContent): { base64: string; size: number } {
  const bytes = new TextEncoder().encode(hasByteOrderMark ? mark + text : text);
  let binary = '';
  for (let start = 0; start < bytes.length; start += 32_768)
    binary += String.fromCharCode(...bytes.subarray(start, start + 32_768));
  return { base64: btoa(binary), size: bytes.length };
}
