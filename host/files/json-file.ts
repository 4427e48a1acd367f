import { readFile } from 'node:fs/promises';
import { writeWhole } from '#modules/velmora-files/whole-file.ts';

/** Null when there is none. A damaged one counts as missing: what is kept this way can be asked for again. */
export async function readJSONFile<Content>(path: string): Promise<Content | null> {
  try {
    return JSON.parse(await readFile(path, 'utf8'));
  } catch (error) {
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/** Only the user can read it. */
export const writeJSONFile = (path: string, content: unknown): Promise<void> =>
  writeWhole(path, JSON.stringify(content), 0o600);
