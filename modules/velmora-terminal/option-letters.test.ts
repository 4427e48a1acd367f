import { expect, test } from 'vitest';
import { isWrittenLetter } from './option-letters.ts';

test.each([
  ['Polish', ['pl-PL', 'en'], 'ąćęłńóśźżŁÓ', 'åßƒøçπ∂'],
  ['Polish, in an English browser', ['en-US'], 'ąćęłńśźż', ''],
  ['US', ['en-US', 'en'], '', 'å∫ç∂ƒ©˙∆˚¬µøπœ®ß†√∑≈¥ΩæÅÇÎÏÓÔÒÂØŒÍÁ'],
  ['French', ['fr'], 'œæŒ', 'ßƒ∂µ'],
  ['Irish', ['ga-IE', 'en-IE'], 'áéíóúÉ', 'ßƒ'],
  ['Russian', ['ru'], '', 'ƒћљѓї'],
])(
  'on a %s keyboard Option types the letters that its user writes with, and is Meta for all others',
  (_, languages, letters, others) => {
    const typed = [...letters, ...others].filter((key) => isWrittenLetter(key, languages));
    expect(typed.join('')).toBe(letters);
  },
);
