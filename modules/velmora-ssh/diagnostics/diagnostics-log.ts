import { appendFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DiagnosticsCalls } from '#contract/ssh/diagnostics.ts';
import { maskSecrets } from './mask-secrets.ts';

/** Characters; one endless message must not push out all others. */
const maxEntryLength = 20_000;

/** Bytes. There are at most two files of this size: the newest entries, and those before them. */
const maxFileSize = 512 * 1024;

export function createDiagnosticsLog(folder: string): Omit<DiagnosticsCalls, 'reportStartupTelemetry'> {
  const file = join(folder, 'diagnostics.log');
  const olderFile = join(folder, 'diagnostics.older.log');
  return {
    readDiagnostics: async () => (await readIfThere(olderFile)) + (await readIfThere(file)),
    async clearDiagnostics() {
      rmSync(olderFile, { force: true });
      rmSync(file, { force: true });
    },
    async recordJSDiagnostic(kind, text) {
      const masked = maskSecrets(text.slice(0, maxEntryLength));
      const entry = `${new Date().toISOString()} ${kind}\n${masked}\n\n`;
      const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
      if (size + Buffer.byteLength(entry) > maxFileSize) renameSync(file, olderFile);
      // At once, since the app may end with the next line.
      appendFileSync(file, entry, { mode: 0o600 });
    },
  };
}

async function readIfThere(file: string): Promise<string> {
  try {
    return await readFile(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
    throw error;
  }
}
