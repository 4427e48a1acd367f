import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope, VersionRange } from '#contract/ssh/sync-data.ts';

// Clients that don't know the optional lists upload snapshots without them. Whoever goes on from there uploads the lists
// as he last saw them, which may be older than what a third device had uploaded. So each snapshot tells which versions
// it may have missed. A device that knows one of these joins its own lists instead of taking the older ones.

type Known = Pick<CloudSyncConfig, 'lastSyncVersion' | 'listGaps'>;

const optionalLists = ['networkProxies', 'terminalThemes', 'sftpFavoritePaths'] as const;

export const lacksLists = (data: SyncData): boolean => optionalLists.some((name) => !data[name]);

/** What a library misses that was made of this device's and the cloud's. */
export function gapsAfter(
  known: Known,
  remote: Pick<SyncEnvelope, 'version'>,
  data: SyncData,
): VersionRange[] {
  if (!lacksLists(data)) return subtract(data.listGaps ?? [], knownVersions(known));
  const unseen: VersionRange = [known.lastSyncVersion + 1, remote.version - 1];
  return [...(known.listGaps ?? []), ...(unseen[0] <= unseen[1] ? [unseen] : [])];
}

/** The cloud's lists were made without something that this device knows. */
export function isBehind(known: Known, { listGaps = [] }: SyncData): boolean {
  const length = (ranges: VersionRange[]) => ranges.reduce((sum, [first, last]) => sum + last - first + 1, 0);
  return length(subtract(listGaps, knownVersions(known))) < length(listGaps);
}

/** Without a common past, each side's records count as new: nothing is taken for deleted. */
export function withoutLists(data: SyncData): SyncData {
  const { networkProxies, terminalThemes, sftpFavoritePaths, assetLogos, ...others } = data;
  return others;
}

const knownVersions = ({ lastSyncVersion, listGaps = [] }: Known): VersionRange[] =>
  subtract([[1, lastSyncVersion]], listGaps);

const subtract = (ranges: VersionRange[], cuts: VersionRange[]): VersionRange[] =>
  cuts.reduce(
    (left, [first, last]) =>
      left.flatMap(([from, to]) => {
        const parts: VersionRange[] = [
          [from, Math.min(to, first - 1)],
          [Math.max(from, last + 1), to],
        ];
        return parts.filter(([start, end]) => start <= end);
      }),
    ranges,
  );
