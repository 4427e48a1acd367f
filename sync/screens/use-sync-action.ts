import { useRef, useState } from 'react';
import { isCancelledError, translateError } from '#core/errors/translate-error.ts';

export type SyncActionName =
  | 'check'
  | 'download'
  | 'lock'
  | 'login'
  | 'pick-folder'
  | 'remove'
  | 'save'
  | 'sync'
  | 'test'
  | 'unlock'
  | 'upload';

export interface SyncAction {
  /** What runs. */
  busy: SyncActionName | null;
  /** Why the last one has failed. */
  error: string | null;
  setError: (error: string | null) => void;
  /** Resolves to whether it has succeeded. Never rejects. */
  run: (name: SyncActionName, work: () => Promise<unknown>) => Promise<boolean>;
}

/** One action at a time: another one is ignored meanwhile. `afterwards` brings the screen up to date before it ends. */
export function useSyncAction(afterwards?: () => Promise<unknown>): SyncAction {
  const [busy, setBusy] = useState<SyncActionName | null>(null);
  const [error, setError] = useState<string | null>(null);
  const isRunning = useRef(false);
  return {
    busy,
    error,
    setError,
    async run(name, work) {
      if (isRunning.current) return false;
      isRunning.current = true;
      setBusy(name);
      setError(null);
      try {
        await work();
        return true;
      } catch (failure) {
        if (!isCancelledError(failure)) setError(translateError(failure));
        return false;
      } finally {
        await afterwards?.();
        isRunning.current = false;
        setBusy(null);
      }
    },
  };
}
