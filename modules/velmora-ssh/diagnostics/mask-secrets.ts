import { knownTokens } from '#modules/velmora-ssh/known-tokens.ts';

const mask = '***';

const secretWords = 'pass(?:word|phrase)|secret|token|api[_-]?key|private[_-]?key|authorization|cookie';

/** The user may send the log to somebody. Rather too much is hidden than too little. */
export function maskSecrets(text: string): string {
  return text
    .replace(/-----BEGIN [^-\n]*PRIVATE KEY-----[\s\S]*?(?:-----END [^-\n]*-----|$)/g, mask)
    .replace(/(\w:\/\/)[^\s/@]+@/g, `$1${mask}@`)
    .replace(/\b(Bearer|Basic)\s+[\w.~+/=-]+/gi, `$1 ${mask}`)
    .replace(knownTokens, mask)
    .replace(secretField, `$1${mask}`);
}

/** `password=x`, `"apiToken": "x y"` and the like. */
const secretField = new RegExp(
  `((?:${secretWords})[\\w-]{0,30}["']?\\s{0,9}[:=]\\s{0,9})("(?:[^"\\\\]|\\\\.)*"|'[^']*'|[^\\s,;&}]+)`,
  'gi',
);
