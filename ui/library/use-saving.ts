import { useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { useBackCloses } from '#ui/navigation/screen.tsx';

/** What a form shows of its saving: whether it runs, and why the last one has failed, below `failureTitle`. */
export function useSaving(failureTitle?: string) {
  const [saving, setSaving] = useState(false);
  const [message, setMessage] = useState<string | null>(null);
  // A form that left while it saves would take the screen below along when it has finished.
  useBackCloses(saving, () => {});

  return {
    saving,
    message,
    setMessage,

    /** One at a time; the form keeps what was entered when it fails. */
    async save(work: () => Promise<unknown>): Promise<void> {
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
    },
  };
}
