/**
 * What the user has written and not yet sent or saved, for the next page. It may hold secrets, so it stays in the host's
 * memory, until the sessions end.
 */
export interface PageNotes {
  /** Of one kind, by id, in the order in which they were first written. */
  read(kind: string): Promise<[id: string, note: unknown][]>;
  /** Null forgets it. */
  write(kind: string, id: string, note: unknown): Promise<void>;
}
