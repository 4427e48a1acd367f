import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { bindTexts } from '#ui/form/bind-texts.ts';

/** The configuration that the user edits. */
export interface DraftProps {
  draft: CloudSyncConfig;
  setDraft: (change: (draft: CloudSyncConfig) => CloudSyncConfig) => void;
}

type Block = 'github' | 'git' | 'webdav' | 's3' | 'ftp' | 'sftp';

/** One provider's settings, and a way to change some of them. What belongs to other providers stays in the draft. */
export function settingsOf<Name extends Block>({ draft, setDraft }: DraftProps, name: Name) {
  const change = (changed: Partial<CloudSyncConfig[Name]>) =>
    setDraft((current) => ({ ...current, [name]: { ...current[name], ...changed } }));
  return { settings: draft[name], change, field: bindTexts(draft[name], change) };
}
