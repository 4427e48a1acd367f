import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { createTurns, sortInTurns } from '#platform/turns.ts';

const names = new Intl.Collator(undefined, { sensitivity: 'base' });

/** Folders first, then by name, where numbers count by their value. */
export async function orderEntries(entries: readonly SFTPEntry[]): Promise<SFTPEntry[]> {
  const letOthersWork = createTurns();
  const keyed: { entry: SFTPEntry; key: string }[] = [];
  for (const entry of entries) {
    keyed.push({ entry, key: sortKey(entry.name) });
    if (keyed.length % 1000 === 0) await letOthersWork();
  }
  const ordered = await sortInTurns(
    keyed,
    (one, other) => Number(other.entry.isDir) - Number(one.entry.isDir) || names.compare(one.key, other.key),
  );
  return ordered.map(({ entry }) => entry);
}

/** Numbers of equal length sort like any text. A collator that reads them takes four times as long. */
const sortKey = (name: string): string => name.replace(/\d+/g, (digits) => digits.padStart(20, '0'));
