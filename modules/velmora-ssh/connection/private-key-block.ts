import { KeyFailure } from './key-failure.ts';

/** The longest usable key has 13,000 characters. With the length of some, the time to read them grows to hours. */
const longestKey = 16_384;

/**
 * The key itself as PEM programs write it: without what stands around its block, and with lines of its own again
 * when an editor, a messenger or a file of settings has indented or joined them. Any other text comes back trimmed.
 */
export function privateKeyBlock(text: string): string {
  // UTF-16 that was read as UTF-8 has a zero beside each letter.
  const block = findBlock(text.replaceAll('\0', '').replace(/\\[rn]/g, '\n'));
  if (block.length > longestKey) throw new KeyFailure('key_too_long');
  return block;
}

function findBlock(text: string): string {
  const begin = /-----BEGIN ((?:[A-Z0-9]+ )*PRIVATE KEY)-----/.exec(text);
  if (!begin) return text.trim();
  const [mark, name] = begin;
  const end = `-----END ${name}-----`;
  const start = begin.index + mark.length;
  const stop = text.indexOf(end, start);
  if (stop < 0) return text.slice(begin.index).trim();
  const content = text.slice(start, stop);
  const [headers = '', cipher] = encryptionHeaders.exec(content) ?? [];
  const lines =
    content
      .slice(headers.length)
      .replace(/\s/g, '')
      .match(/.{1,64}/g) ?? [];
  const locked = cipher ? ['Proc-Type: 4,ENCRYPTED', `DEK-Info: ${cipher}`, ''] : [];
  return [mark, ...locked, ...lines, end, ''].join('\n');
}

/** Older PEM files name their cipher and its start value before the key. */
const encryptionHeaders = /^\s*Proc-Type:\s*4,\s*ENCRYPTED\s+DEK-Info:\s*([A-Z0-9-]+,[0-9A-F]+)\s/i;
