import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Attributes } from './attributes.ts';
import type { SFTPClient } from './sftp-client.ts';

/** What one server holds of changes under way. Whatever ends them, the next connection finds it here. */
export interface Leftovers {
  /** Before the draft is made, and again once it has become the only whole copy of what stands at a place. */
  note(draft: string, unfinished?: UnfinishedChange | null): void;
  /** Nobody works on it any more. It is gone from the server, unless the connection was lost. */
  leave(draft: string, sftp: Pick<SFTPClient, 'isOpen'>): void;
  /** Those that nobody works on. */
  list(): [draft: string, unfinished: UnfinishedChange | null][];
}

/** The draft is complete, and what stands at the place is neither the old file nor the new. */
export interface UnfinishedChange {
  place: string;
  how: 'copy' | 'move';
  /** As it was. */
  old?: Attributes;
}

type Drafts = Record<string, UnfinishedChange | null>;

/** By host. In a file of the folder they outlive the app. */
export function createNotedDrafts(folder?: string): (hostId: string) => Leftovers {
  const file = folder && join(folder, 'drafts.json');
  const hosts = new Map(Object.entries(file ? read(file) : {}));
  const worked = new Set<string>();

  /** At once, as the app may end with the next line. */
  function store(): void {
    if (!file) return;
    try {
      writeFileSync(`${file}.new`, JSON.stringify(Object.fromEntries(hosts)), { mode: 0o600 });
      renameSync(`${file}.new`, file);
    } catch {
      // On a full disk only a crash leaves something behind.
    }
  }

  return (hostId) => ({
    note(draft, unfinished = null) {
      worked.add(draft);
      hosts.set(hostId, { ...hosts.get(hostId), [draft]: unfinished });
      store();
    },
    leave(draft, sftp) {
      worked.delete(draft);
      if (!sftp.isOpen()) return;
      const { [draft]: _, ...others } = hosts.get(hostId) ?? {};
      if (Object.keys(others).length > 0) hosts.set(hostId, others);
      else hosts.delete(hostId);
      store();
    },
    list: () => Object.entries(hosts.get(hostId) ?? {}).filter(([draft]) => !worked.has(draft)),
  });
}

function read(file: string): Record<string, Drafts> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
}
