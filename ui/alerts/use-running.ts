import { useState } from 'react';
import { showOperationError } from './show-operation-error.ts';

/** What the user has started and waits for, by name. One that fails tells him in an alert. */
export function useRunning<Name extends string>() {
  const [running, setRunning] = useState<Name | null>(null);
  const run = async (name: Name, failureTitle: string, work: () => Promise<unknown>): Promise<void> => {
    setRunning(name);
    try {
      await work();
    } catch (error) {
      void showOperationError(failureTitle, error);
    } finally {
      setRunning(null);
    }
  };
  return { running, run };
}
