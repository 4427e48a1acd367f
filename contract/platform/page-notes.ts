/**
 * What a page wants the next one to know of the things that live in the host. Kept in the host's memory, until the
 * sessions end. Never a secret.
 */
export interface PageNotes {
  /** Of one kind, by id, in the order in which they were first written. */
  read(kind: string): Promise<[id: string, note: unknown][]>;
  /** Null forgets it. */
  write(kind: string, id: string, note: unknown): Promise<void>;
}
