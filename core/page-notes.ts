import { platform } from '#platform/platform.ts';
import { pageBeginnings } from '#platform/shared-state.ts';

export interface KeptNote {
  kind: string;
  id: string;
  /** Null: there is none any more. */
  note: object | null;
}

/** What the host has yet to get, by kind and id. Without a link it waits for the next page. */
const unsent = new Map<string, KeptNote>();

const keyOf = ({ kind, id }: KeptNote): string => `${kind} ${id}`;

export const unsentNotes = {
  get: (): KeptNote[] => [...unsent.values()],
  /** What the last page has left, until there is a link. */
  add(notes: readonly KeptNote[]): void {
    for (const kept of notes) unsent.set(keyOf(kept), kept);
  },
  async send(): Promise<void> {
    await Promise.all([...unsent.values()].map(sendNote));
  },
  /** Called when the link has ended with some of them. */
  onLeft: () => {},
};

const sending = new Set<string>();

/** One at a time: on a slow line the latest text overtakes those before it. */
async function sendNote(kept: KeptNote): Promise<void> {
  const { kind, id } = kept;
  const key = keyOf(kept);
  unsent.set(key, kept);
  if (sending.has(key)) return;
  sending.add(key);
  try {
    for (let next: KeptNote | undefined = kept; next; next = unsent.get(key)) {
      await platform().pageNotes.write(kind, id, next.note);
      if (unsent.get(key) === next) unsent.delete(key);
    }
  } catch {
    unsentNotes.onLeft();
  } finally {
    sending.delete(key);
  }
}

/** Unsent texts of one kind. See `PageNotes`. */
export class NotesOfKind<Note extends object> {
  private readonly kind: string;
  /** As last written, by id. */
  private readonly written = new Map<string, string>();

  constructor(kind: string) {
    this.kind = kind;
    // Another window may have taken over some of them.
    pageBeginnings.listen(() => this.written.clear());
  }

  async read(id: string): Promise<Note | null> {
    return (await this.readAll()).find(([each]) => each === id)?.[1] ?? null;
  }

  readAll(): Promise<[id: string, note: Note][]> {
    return platform().pageNotes.read(this.kind) as Promise<[string, Note][]>;
  }

  /** Costs nothing when nothing has changed. */
  write(id: string, note: Note): void {
    const text = JSON.stringify(note);
    if (this.written.get(id) === text) return;
    this.written.set(id, text);
    void sendNote({ kind: this.kind, id, note });
  }

  forget(id: string): void {
    this.written.delete(id);
    void sendNote({ kind: this.kind, id, note: null });
  }
}
