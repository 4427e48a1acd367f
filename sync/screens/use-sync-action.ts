import { useEffect, useRef, useState } from 'react';
import { isCancelledError, translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useIsHeld } from '#ui/form/use-is-held.ts';
import { withLostSecretsDecision } from './decide-lost-secrets.ts';
import { withServerKeyDecision } from './decide-server-key.ts';

export type SyncActionName =
  'check' | 'download' | 'lock' | 'pick-folder' | 'remove' | 'save' | 'sync' | 'test' | 'unlock' | 'upload';

export interface SyncAction {
  /** What runs. */
  busy: SyncActionName | null;
  /** Why the last one has failed. */
  error: string | null;
  clearError: () => void;
  /** Never rejects. `onDone` isn't called when the work fails or nobody waits for it any more. */
  run: <Result>(
    name: SyncActionName,
    work: () => Promise<Result>,
    onDone?: (result: Result) => void,
  ) => Promise<void>;
  /** Stops waiting for what runs. */
  abandon: () => void;
  /** The screen stays, as its save is about to end. One that hangs can be left: it goes on, and its failure is told. */
  isHeld: boolean;
}

/** In place of what runs, once the screen is gone. */
const gone = {};

/** One action at a time: another one is ignored meanwhile. `afterwards` brings the screen up to date before it ends. */
export function useSyncAction(afterwards?: () => Promise<unknown>): SyncAction {
  const [busy, setBusy] = useState<SyncActionName | null>(null);
  const [error, setError] = useState<string | null>(null);
  const isHeld = useIsHeld(busy === 'save');
  const running = useRef<object | null>(null);
  const end = () => {
    running.current = null;
    setBusy(null);
  };
  useEffect(() => {
    if (running.current === gone) running.current = null;
    return () => {
      running.current = gone;
    };
  }, []);
  return {
    busy,
    error,
    clearError: () => setError(null),
    abandon: end,
    isHeld,
    async run(name, work, onDone) {
      if (running.current) return;
      const run = {};
      running.current = run;
      setBusy(name);
      setError(null);
      try {
        const result = await withLostSecretsDecision(() => withServerKeyDecision(work));
        if (running.current === run) onDone?.(result);
      } catch (failure) {
        const isWaitedFor = running.current === run;
        if (isWaitedFor && !isCancelledError(failure)) setError(translateError(failure));
        if (!isWaitedFor && name === 'save') void showOperationError(i18n.t('errors:saveFailed'), failure);
      }
      await afterwards?.();
      if (running.current === run) end();
    },
  };
}
