import { useCallback, useEffect, useRef, useState } from 'react';
import { shownLive } from '#core/local-data/edit-conflict.ts';
import { subscribeCloudSyncDataApplied } from '#core/local-data/local-change-events.ts';
import { i18n } from '#core/localization/i18n.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import type { AISettings } from './ai-settings.ts';
import { readAISettings, saveAISettings } from './ai-settings-store.host.ts';

/** The settings as the user changes them: each change shows at once and is saved in the background. */
export function useAISettings() {
  const [settings, setSettings] = useState<AISettings | null>(null);
  const latest = useRef<AISettings | null>(null);
  /** As last read or saved: what differs from it is still to be saved. */
  const saved = useRef<AISettings | null>(null);
  const changes = useRef(0);
  const lastSave = useRef(Promise.resolve());

  const show = useCallback((next: AISettings) => {
    latest.current = next;
    setSettings(next);
  }, []);

  const load = useCallback(async () => {
    await lastSave.current;
    const before = changes.current;
    try {
      const stored = await readAISettings();
      // A change that came meanwhile isn't in there.
      if (changes.current !== before) return;
      saved.current = stored;
      show(stored);
    } catch (error) {
      await showOperationError(i18n.t('ai:settings.alerts.readFailed'), error);
    }
  }, [show]);

  const change = useCallback(
    (fields: (current: AISettings) => Partial<AISettings>) => {
      if (!latest.current) return;
      const next = { ...latest.current, ...fields(latest.current) };
      const own = ++changes.current;
      show(next);
      lastSave.current = lastSave.current.then(async () => {
        try {
          await saveAISettings(next, saved.current ? shownLive(saved.current) : undefined);
          saved.current = next;
        } catch (error) {
          // The save that follows tells by itself.
          if (changes.current !== own) return;
          if (saved.current) show(saved.current);
          void showOperationError(i18n.t('ai:settings.alerts.saveFailed'), error);
        }
      });
    },
    [show],
  );

  useFocusEffect(() => void load());
  useEffect(() => subscribeCloudSyncDataApplied(() => void load()), [load]);
  return { settings, change };
}

export type ChangeAISettings = ReturnType<typeof useAISettings>['change'];
