import type { SFTPEntry } from '#contract/ssh/sftp.ts';

const names = new Intl.Collator(undefined, { sensitivity: 'base' });

/** Folders first, then by name, where numbers count by their value. */
export function orderEntries(entries: readonly SFTPEntry[], showHidden: boolean): SFTPEntry[] {
  return entries
    .filter(({ name }) => showHidden || !name.startsWith('.'))
    .map((entry) => ({ entry, key: sortKey(entry.name) }))
    .sort(
      (one, other) =>
        Number(other.entry.isDir) - Number(one.entry.isDir) || names.compare(one.key, other.key),
    )
    .map(({ entry }) => entry);
}

/** Numbers of equal length sort like any text. A collator that reads them takes four times as long. */
const sortKey = (name: string): string => name.replace(/\d+/g, (digits) => digits.padStart(20, '0'));
