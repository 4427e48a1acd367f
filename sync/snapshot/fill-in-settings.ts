import { normalizeAISettings } from '#ai/settings/ai-settings.ts';
import { asPlainRecord, isPlainRecord } from '#contract/plain-record.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { normalizeAppLanguage } from '#core/appearance/appearance.ts';
import { normalizeZorvaneSettings } from '#session/bastion/zorvane-profile.ts';

/** Parts of the shared settings that a device stores with defaults filled in, whoever has sent them. */
const fillIn: Record<string, (part: Record<string, unknown>) => object> = {
  ai: normalizeAISettings,
  appearance: (part) => ({ ...part, language: normalizeAppLanguage(part.language) }),
  privacy: (part) => ({ ...part, telemetryEnabled: part.telemetryEnabled !== false }),
  terminal: ({ keywordHighlight, ...others }) => ({
    ...others,
    keywordHighlight: { enabled: false, rules: [], ...asPlainRecord(keywordHighlight) },
  }),
  zorvane: normalizeZorvaneSettings,
};

/**
 * For a merge of two sides, which come first: a default that only one of the snapshots holds would count as somebody's
 * change. A part that a side lacks comes from a client that doesn't know it, and is as it was.
 */
export function fillInSettings<Snapshots extends Pick<SyncData, 'settings'>[]>(
  ...snapshots: Snapshots
): Snapshots {
  const past = partsOf(snapshots[2]);
  const known = snapshots.map((snapshot, index) => ({ ...(index < 2 && past), ...partsOf(snapshot) }));
  const parts = Object.entries(fillIn).filter(([name]) => known.some((settings) => name in settings));
  return snapshots.map((snapshot, index) => {
    // Null in the past: nobody had chosen anything yet.
    if (!snapshot.settings && (index < 2 || snapshot.settings !== null)) return snapshot;
    const settings = known[index] ?? {};
    // Where nothing is known of before, a default would stand against what the other side has chosen.
    const filled = parts
      .filter(([name]) => name in settings || snapshots.length > 2)
      .map(([name, complete]) => [name, complete(asPlainRecord(settings[name]))]);
    return { ...snapshot, settings: { ...settings, ...Object.fromEntries(filled) } };
  }) as Snapshots;
}

const partsOf = ({ settings }: Pick<SyncData, 'settings'> = {}): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(settings ?? {}).filter(([, part]) => !isPlainRecord(part) || Object.keys(part).length > 0),
  );
