import { useEffect, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import {
  subscribeCloudSyncDataApplied,
  subscribeLocalDataChanges,
} from '#core/local-data/local-change-events.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';

export interface LibraryData<Data> {
  /** Null until the first load has succeeded; a later failure leaves the last good answer. */
  data: Data | null;
  error: string | null;
  retry: () => void;
}

/**
 * What a screen lists, kept fresh while the screen lives. `read` stays the one of the first call. While there is nothing
 * to see yet it may show a part of a long list; `readAhead` has what was read before the screen opened.
 */
export function useLibraryData<Data>(
  read: (showPart: ((part: Data) => void) | null) => Promise<Data>,
  readAhead: () => Data | null = () => null,
): LibraryData<Data> {
  const [state, setState] = useState<Omit<LibraryData<Data>, 'retry'>>(() => ({
    data: readAhead(),
    error: null,
  }));
  const [load] = useState(() => {
    let isEmpty = state.data === null;
    const showPart = (data: Data) => setState({ data, error: null });
    return oneAtATime(async () => {
      try {
        const data = await read(isEmpty ? showPart : null);
        isEmpty = false;
        setState({ data, error: null });
      } catch (error) {
        setState((last) => ({ ...last, error: translateError(error) }));
      }
    });
  });

  useFocusEffect(load);
  useEffect(() => {
    const unlisten = [subscribeLocalDataChanges(load), subscribeCloudSyncDataApplied(load)];
    return () => {
      for (const end of unlisten) end();
    };
  }, [load]);

  const retry = () => {
    setState((last) => ({ ...last, error: null }));
    load();
  };
  return { ...state, retry };
}

/** A change that comes while a load runs may be missing from it: the work is then done once more. */
function oneAtATime(work: () => Promise<void>): () => void {
  let isRunning = false;
  let isWanted = false;
  const run = async () => {
    isRunning = true;
    while (isWanted) {
      isWanted = false;
      await work();
    }
    isRunning = false;
  };
  return () => {
    isWanted = true;
    if (!isRunning) void run();
  };
}
