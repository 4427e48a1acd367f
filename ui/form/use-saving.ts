import { useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { useIsHeld } from './use-is-held.ts';

/** One save at a time. `message`: why the last one has failed. */
export function useSaving(failureTitle?: string) {
  const [saving, setSaving] = useState(false);
  const [message, setMessage] = useState<string | null>(null);
  const save = async (work: () => Promise<unknown>): Promise<void> => {
    if (saving) return;
    setSaving(true);
    setMessage(null);
    try {
      await work();
    } catch (error) {
      setMessage([failureTitle, translateError(error)].filter(Boolean).join('\n'));
    } finally {
      setSaving(false);
    }
  };
  return { saving, isHeld: useIsHeld(saving), message, setMessage, save };
}
