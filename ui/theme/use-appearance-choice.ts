import { useCallback, useEffect, useState } from 'react';
import type { AppearanceSettings } from '#core/appearance/appearance.ts';
import { getAppAppearanceSettings } from '#core/appearance/appearance-settings.host.ts';
import { subscribeCloudSyncDataApplied } from '#core/local-data/local-change-events.ts';

interface AppearanceChoice<Value> {
  /** What the page shows until the stored choice has been read. */
  remembered: () => Value;
  read: (settings: AppearanceSettings) => Value;
  save: (value: Value) => Promise<unknown>;
  /** Log lines for a stored choice that can't be read: at the start, and after a sync. */
  failures: { load: string; reload: string };
}

/** A choice that shows at once and is saved behind it. A failed save takes it back and rejects. */
export function useAppearanceChoice<Value>({ remembered, read, save, failures }: AppearanceChoice<Value>) {
  const [choice, setChoice] = useState(remembered);

  useEffect(() => {
    const load = async (failure: string) => {
      try {
        const settings = await getAppAppearanceSettings();
        setChoice(() => read(settings));
      } catch (error) {
        console.error(failure, error);
      }
    };
    void load(failures.load);
    return subscribeCloudSyncDataApplied(() => void load(failures.reload));
  }, [read, failures]);

  const update = useCallback(
    async (next: Value) => {
      setChoice(() => next);
      try {
        await save(next);
      } catch (error) {
        setChoice(() => choice);
        throw error;
      }
    },
    [choice, save],
  );

  return [choice, update] as const;
}
