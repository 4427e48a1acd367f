import { asPlainRecord, isPlainRecord } from '#contract/plain-record.ts';
import { deviceLocalTerminalPreferences } from '#session/terminal-preferences/terminal-preferences.ts';

type Settings = Record<string, unknown>;

/** What belongs to a device never leaves it, and no download changes it. */
const deviceFields: Record<string, readonly string[]> = {
  terminal: deviceLocalTerminalPreferences,
  sftp: ['localDefaultDirectory'],
  ai: ['externalCli', 'externalCLI'],
  appearance: [
    'appMode',
    'lightBackgroundEnabled',
    'darkBackgroundEnabled',
    'lightBackgroundOpacityPercent',
    'darkBackgroundOpacityPercent',
    'lightBackgroundImagePath',
    'darkBackgroundImagePath',
  ],
};

export function settingsForSyncExport(settings: Settings | null | undefined): Settings | null {
  if (!settings) return null;
  const parts = Object.entries(deviceFields).map(([name, fields]) => {
    const part = Object.entries(asPlainRecord(settings[name]));
    return [name, Object.fromEntries(part.filter(([field]) => !fields.includes(field)))];
  });
  return { ...settings, ...Object.fromEntries(parts) };
}

/** Null leaves the stored settings as they are. */
export function settingsForSyncImport(
  incoming: Settings | null | undefined,
  local: Settings | null,
): Settings | null {
  const settings = settingsForSyncExport(incoming);
  if (!settings) return null;
  for (const [name, fields] of Object.entries(deviceFields)) {
    const own = local?.[name];
    if (!isPlainRecord(own)) continue;
    const kept = fields.filter((field) => Object.hasOwn(own, field)).map((field) => [field, own[field]]);
    settings[name] = { ...asPlainRecord(settings[name]), ...Object.fromEntries(kept) };
  }
  return settings;
}
