import { readFile } from 'node:fs/promises';
import type { FontCalls } from '#contract/ssh/fonts.ts';
import { inspectFont } from './inspect-font.ts';

/** `locate` gives the path of a local file that the app may use, and refuses any other. */
export const createFontCalls = (locate: (uri: string) => Promise<string>): FontCalls => ({
  inspectTerminalFont: async (uri, fallbackName) =>
    inspectFont(await readFile(await locate(uri)), fallbackName),
});
