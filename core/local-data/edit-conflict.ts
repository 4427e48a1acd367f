import { AppError } from '#core/errors/app-error.ts';
import { travelsAs } from '#platform/link/link-error.ts';

/** A field that both the user and somebody else have changed since his form opened. */
export interface Difference {
  /** From the record's field down to what differs. Empty: the other one has deleted the record. */
  path: readonly string[];
  /** Missing for a secret. */
  mine?: unknown;
  theirs?: unknown;
}

/** A save would undo what the user hasn't seen. He chooses, and the save comes again with his answer. */
export class EditConflict extends AppError {
  override name = 'EditConflict';
  /** The answer counts only for these differences. */
  readonly id: string;
  readonly differences: readonly Difference[];

  constructor(id: string, differences: readonly Difference[]) {
    super('errors:editConflict');
    this.id = id;
    this.differences = differences;
  }

  get isDeleted(): boolean {
    return this.differences.some(({ path }) => path.length === 0);
  }
}

travelsAs('EditConflict', EditConflict);

export type Side = 'mine' | 'theirs';

/** What a form began with. */
export interface Opened<Content> {
  /** What it would have saved untouched. */
  content: Content;
  /** The record as it was read, where the form fills in what it lacks. */
  record?: Partial<Content> | undefined;
  /** Whose change counts where there are two. Null: the user is asked by an `EditConflict`, whose id goes with his answer. */
  winner: 'mine' | { of: string; side: Side } | null;
}

/** For a setting that is stored at once and shows each change from elsewhere: there the last one counts. */
export const shownLive = <Content>(content: Content): Opened<Content> => ({ content, winner: 'mine' });
