/**
 * What the user has written and not yet sent or saved, for the next page, also after a restart of the host. It outlives the
 * sessions, and goes when nobody comes for it within `leftLimit`.
 */
export interface PageNotes {
  /** Of one kind, by id, the latest last. */
  read(kind: string): Promise<[id: string, note: unknown][]>;
  /** Null forgets it. */
  write(kind: string, id: string, note: object | null): Promise<void>;
  /** Seals what a page takes along to the next one, past the host. 32 bytes as hexadecimal digits. */
  key(): Promise<string>;
}
