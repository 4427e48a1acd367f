import { platform } from '#platform/platform.ts';

/** Unsent texts of one kind. See `PageNotes`. */
export class NotesOfKind<Note extends object> {
  private readonly kind: string;
  /** As last written, by id. */
  private readonly written = new Map<string, string>();

  constructor(kind: string) {
    this.kind = kind;
  }

  read(): Promise<[id: string, note: Note][]> {
    return platform().pageNotes.read(this.kind) as Promise<[string, Note][]>;
  }

  /** Costs nothing when nothing has changed. */
  write(id: string, note: Note): void {
    const text = JSON.stringify(note);
    if (this.written.get(id) === text) return;
    this.written.set(id, text);
    this.send(id, note);
  }

  forget(id: string): void {
    this.written.delete(id);
    this.send(id, null);
  }

  private send(id: string, note: Note | null): void {
    // Without a host there is no next page either.
    platform()
      .pageNotes.write(this.kind, id, note)
      .catch(() => {});
  }
}
