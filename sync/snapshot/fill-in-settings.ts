import { normalizeAISettings } from '#ai/settings/ai-settings.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { normalizeAppLanguage } from '#core/appearance/appearance.ts';
import { asPlainRecord } from '#core/plain-record.ts';
import { normalizeZorvaneSettings } from '#session/bastion/zorvane-profile.ts';

/** Parts of the shared settings that a device stores with defaults filled in, whoever has sent them. */
const fillIn: Record<string, (part: Record<string, unknown>) => object> = {
  ai: normalizeAISettings,
  appearance: (part) => ({ ...part, language: normalizeAppLanguage(part.language) }),
  privacy: (part) => ({ ...part, telemetryEnabled: part.telemetryEnabled !== false }),
  zorvane: normalizeZorvaneSettings,
};

/** For a merge: a default that only one of the snapshots holds would count as somebody's change. */
export function fillInSettings<Snapshots extends Pick<SyncData, 'settings'>[]>(
  ...snapshots: Snapshots
): Snapshots {
  const parts = Object.entries(fillIn).filter(([name]) =>
    snapshots.some(({ settings }) => Object.keys(asPlainRecord(settings?.[name])).length > 0),
  );
  return snapshots.map((snapshot) => {
    const { settings } = snapshot;
    if (!settings) return snapshot;
    const filled = parts.map(([name, complete]) => [name, complete(asPlainRecord(settings[name]))]);
    return { ...snapshot, settings: { ...settings, ...Object.fromEntries(filled) } };
  }) as Snapshots;
}
