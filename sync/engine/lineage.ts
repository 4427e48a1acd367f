import { isPlainRecord } from '#contract/plain-record.ts';
import type { CloudSyncConfig, Decision, Lineage, SnapshotNotes } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope, ToldLineage } from '#contract/ssh/sync-data.ts';
import type { KeptSnapshot } from '#core/cloud-sync/kept-snapshot-records.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { sha256 } from '#sync/remote/sha256.ts';

// Each snapshot names, inside its seal, its ancestors: all that it was made from. Their ids follow from the sealed text:
// whoever keeps the place can bring back an old snapshot, but not make it look newer (rollback attack).

/** Who hasn't synced for longer than that many uploads merges. */
const mostAncestors = 500;
const mostDecisions = 300;

export const idOf = (envelopeSha256: string): string => envelopeSha256.slice(0, 16);

/** Null: an early client has written it, and nobody knows what it was made from. */
export const toldLineage = ({ descent, exportedAt }: SyncData): ToldLineage | null =>
  descent?.exportedAt === exportedAt && isWhole(descent) ? descent : null;

/** By a damaged one, each further sync would fail. */
const isWhole = ({
  generation,
  ancestors,
  deleted = {},
  decisions = [],
  changes = [],
}: ToldLineage): boolean =>
  Number.isSafeInteger(generation) &&
  areTexts(ancestors) &&
  isPlainRecord(deleted) &&
  [decisions, changes].every((list) => Array.isArray(list) && list.every(isPlainRecord)) &&
  decisions.every(({ fields }) => areTexts(fields));

const areTexts = (list: unknown): boolean =>
  Array.isArray(list) && list.every((text) => typeof text === 'string');

/** `data`: null where nobody can read it. */
export function lineageIn(envelope: SyncEnvelope, data: SyncData | null): Lineage {
  const descent = data && toldLineage(data);
  if (!descent) return lineageOfOrphan(envelope);
  const { exportedAt, ...lineage } = descent;
  return { id: idOf(envelope.envelopeSha256), ...lineage };
}

/** For a snapshot without parents that are known. */
export const lineageOfOrphan = ({ envelopeSha256 }: Pick<SyncEnvelope, 'envelopeSha256'>): Lineage => ({
  id: idOf(envelopeSha256),
  generation: 0,
  ancestors: [],
});

/** The user has chosen a whole library. */
export const wholeDecision = { key: '*', fields: [] };

/** For a snapshot that this device has sent. */
export const lineageOfSent = (
  { id, generation, upload }: KeptSnapshot,
  ancestors: string[] = [],
): Lineage => ({
  id,
  generation,
  ancestors,
  ...notesOf(upload),
});

export const notesOf = ({ deleted = {}, decisions = [], changes = [] }: SnapshotNotes = {}) => ({
  deleted,
  decisions,
  changes,
});

/** Null before the first sync. Configurations of earlier versions tell only the snapshot. */
export async function lineageHere(config: CloudSyncConfig): Promise<Lineage | null> {
  if (config.lastSyncLineage) return config.lastSyncLineage;
  return config.lastSyncData ? lineageOfOrphan({ envelopeSha256: await sha256(config.lastSyncData) }) : null;
}

export const holds = (lineage: Lineage, id: string): boolean =>
  lineage.id === id || lineage.ancestors.includes(id);

/**
 * The other one may be an ancestor from before the list begins. No generation names more than three, so a later one would
 * stand in it.
 */
export const reachesBeyond = (lineage: Lineage, other: Lineage): boolean =>
  lineage.ancestors.length === mostAncestors && lineage.generation - other.generation > mostAncestors / 3;

/** Of each list the nearest first: where there isn't room for all, none pushes out another's latest. */
export const nearestFirst = <Item>(lists: Item[][]): Item[] =>
  Array.from({ length: Math.max(0, ...lists.map(({ length }) => length)) }, (_, step) =>
    lists.flatMap((list) => list.slice(step, step + 1)),
  ).flat();

const decisionsIn = (lineages: Lineage[]): Map<string, Decision> =>
  new Map(
    nearestFirst(lineages.map(({ decisions = [] }) => decisions)).map((decision) => [decision.id, decision]),
  );

/** What users have decided in these, and the others don't know. */
export function decidedIn(lineages: Lineage[], others: Lineage[]): Decision[] {
  const known = decisionsIn(others);
  return [...decisionsIn(lineages).values()].filter(({ id }) => !known.has(id));
}

/** What a snapshot that is made from all of these has to tell. `decided`: by the user, for this one. */
export function lineageFrom(
  parents: Lineage[],
  exportedAt: number,
  notes: Omit<SnapshotNotes, 'decisions'> = {},
  decided: Omit<Decision, 'id'>[] = [],
): ToldLineage {
  const lists = parents.map(({ id, ancestors }) => [id, ...ancestors]);
  return {
    exportedAt,
    generation: Math.max(0, ...parents.map(({ generation }) => generation)) + 1,
    ancestors: [...new Set(nearestFirst(lists))].slice(0, mostAncestors),
    ...notes,
    decisions: [
      ...decided.map((decision) => ({ id: createVelmoraId(), ...decision })),
      ...decisionsIn(parents).values(),
    ].slice(0, mostDecisions),
  };
}
