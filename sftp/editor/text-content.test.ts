import { beforeAll, expect, test } from 'vitest';
import { i18n } from '#core/localization/i18n.ts';
import { decodeText, encodeText } from './text-content.ts';

beforeAll(() => i18n.changeLanguage('en-US'));

const base64 = (content: string | number[]) => Buffer.from(content as string).toString('base64');

test.each([
  ['nothing', '', { text: '', hasByteOrderMark: false }],
  ['letters of many kinds', 'é 中文 👩‍👩‍👧\r\n\u2028', { hasByteOrderMark: false }],
  ['a byte-order mark, and a second one', '\ufeff\ufeffa', { text: '\ufeffa', hasByteOrderMark: true }],
  ['a long line', 'x'.repeat(1_048_576), { hasByteOrderMark: false }],
])('a file with %s comes back byte for byte', (_, file, content) => {
  const decoded = decodeText(base64(file));
  expect(decoded).toMatchObject(content);
  expect(encodeText(decoded)).toEqual({ base64: base64(file), size: Buffer.byteLength(file) });
});

test.each([
  ['Latin-1', [0x63, 0x61, 0x66, 0xe9], 'not UTF-8'],
  ['GBK', [0xd6, 0xd0, 0xce, 0xc4], 'not UTF-8'],
  ['half a letter', [0xe4, 0xb8], 'not UTF-8'],
  ['half a surrogate pair', [0xed, 0xa0, 0xbd], 'not UTF-8'],
  ['UTF-16', [0xff, 0xfe, 0x61, 0x00], 'binary null'],
])('%s is refused, since it would be damaged', (_, bytes, reason) => {
  expect(() => decodeText(base64(bytes))).toThrow(reason.startsWith('not') ? 'otherEncoding' : 'binaryFile');
});
