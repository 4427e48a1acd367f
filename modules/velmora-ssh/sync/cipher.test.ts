/*
 * Checks that separate ciphers, which share no cached keys, understand each other through the
 * password and the encrypted text alone, and that a wrong password, damage and a newer format each
 * give their own error.
 */
import { expect, test } from 'vitest';
import { createSyncCipher } from './cipher.ts';

const text = JSON.stringify({ hosts: ['ä', 'b'.repeat(500)] });

test('each device reads what another has written, and nobody without the password does', async () => {
  const [one, two] = [createSyncCipher(), createSyncCipher()];
  const encrypted = await one.encrypt('pass\u00e9', text);
  expect(encrypted).not.toContain('hosts');
  // Another keyboard puts the accent beside its letter.
  expect(await two.decrypt('passe\u0301', encrypted)).toBe(text);
  await expect(two.decrypt('other', encrypted)).rejects.toThrow('invalid sync passphrase');
  // From then on both use the same key, so they find each other's pictures.
  const digest = 'a'.repeat(64);
  // Holds only because `two` has decrypted first and so took over the salt of `one`; before that
  // it would have drawn its own.
  expect(await two.nameObject('passe\u0301', digest)).toBe(await one.nameObject('pass\u00e9', digest));
  expect(await one.nameObject('new', digest)).not.toBe(await one.nameObject('pass\u00e9', digest));
});

test('damage is told from a wrong password, wherever it is', async () => {
  const cipher = createSyncCipher();
  const encrypted = await cipher.encrypt('password', 'text');
  // Three variants for each position: the character replaced, the text cut off before it, and the
  // character removed. A changed version digit becomes a letter, so it counts as damage and not as
  // a newer format.
  const damaged = Array.from(encrypted, (letter, at) => {
    const other = letter === 'A' ? 'B' : 'A';
    return [
      encrypted.slice(0, at) + other + encrypted.slice(at + 1),
      encrypted.slice(0, at),
      encrypted.slice(0, at) + encrypted.slice(at + 1),
    ];
  }).flat();
  for (const each of ['', 'null', ...damaged]) {
    await expect(cipher.decrypt('password', each)).rejects.toThrow('invalid ciphertext');
  }
  await expect(cipher.decrypt('password', encrypted.replace('velmora1', 'velmora2'))).rejects.toThrow(
    /newer/,
  );
});
