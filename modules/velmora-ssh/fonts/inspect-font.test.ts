import { expect, test } from 'vitest';
import { readSampleFont, withUnequalWidths } from '#lab/sample-font.ts';
import { inspectFont } from './inspect-font.ts';

test('reads a font, and survives any damage to one', async () => {
  const font = await readSampleFont();
  const facts = {
    monospaced: true,
    familyName: 'DejaVu Sans Mono',
    fullName: 'DejaVu Sans Mono',
    postScriptName: 'DejaVuSansMono',
  };
  expect(inspectFont(font, 'file')).toEqual(facts);
  expect(inspectFont(withUnequalWidths(font), 'file').monospaced).toBe(false);

  const damaged = Buffer.from(font);
  for (let at = 0; at < 400; at++) {
    damaged[at] = (damaged[at] as number) ^ 0xa5;
    try {
      inspectFont(damaged, 'file');
    } catch (error) {
      expect((error as Error).message).toBe('The font file is damaged or has another format.');
    }
    damaged[at] = font[at] as number;
  }
});
