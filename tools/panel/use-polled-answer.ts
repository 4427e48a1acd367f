import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react';
import { platform } from '#platform/platform.ts';
import { useIsFocused } from '#ui/navigation/screen.tsx';
import { Polling } from './polling.ts';

interface PolledQuestion<Answer> {
  /** What is asked, as a text: another one drops the answer. Null: nothing can be asked now. */
  subject: string | null;
  /** How it is asked: another one keeps the answer until there is the next. */
  variant?: string;
  read: (isPoll: boolean) => Promise<Answer>;
  /** Milliseconds until the next look; null: none by itself. */
  pause: (answer: Answer | null) => number | null;
}

export interface PolledAnswer<Answer> {
  answer: Answer | null;
  /** Why the last look has failed; the answer before it stays. */
  error: string | null;
  /** The user waits for it: no look that was made by itself. */
  isLoading: boolean;
  /** Resolves when the server has told how things are now. */
  refresh: () => Promise<void>;
}

const nothing = { answer: null, error: null, isLoading: false };

/** What a server says, kept fresh while somebody looks at it: not under another screen, nor in the background. */
export function usePolledAnswer<Answer>(question: PolledQuestion<Answer>): PolledAnswer<Answer> {
  const { subject, variant = '' } = question;
  const [state, setState] = useState({ ...nothing, subject } as Omit<PolledAnswer<Answer>, 'refresh'> & {
    subject: string | null;
  });
  if (state.subject !== subject) setState({ ...nothing, subject });

  const { appState } = platform();
  const isAppActive = useSyncExternalStore(appState.listen, appState.get) === 'active';
  const isLooking = useIsFocused() && isAppActive && subject !== null;
  const polling = useRef<Polling<Answer> | null>(null);
  const read = useEffectEvent(question.read);
  const pause = useEffectEvent(question.pause);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another variant is read anew.
  useEffect(() => {
    if (!isLooking) return;
    const update = (change: Partial<PolledAnswer<Answer>>) =>
      setState((last) => (last.subject === subject ? { ...last, ...change } : last));
    const current = new Polling<Answer>({
      read: (isPoll) => read(isPoll),
      pause: (answer) => pause(answer),
      onAnswer: (answer) => update({ answer, error: null }),
      onFailure: (error) => update({ error }),
    });
    polling.current = current;
    update({ isLoading: true });
    void current.refresh().then(() => polling.current === current && update({ isLoading: false }));
    return () => {
      current.stop();
      polling.current = null;
    };
  }, [isLooking, subject, variant]);

  return {
    ...state,
    async refresh() {
      const current = polling.current;
      if (!current) return;
      setState((last) => ({ ...last, isLoading: true }));
      await current.refresh();
      if (polling.current === current) setState((last) => ({ ...last, isLoading: false }));
    },
  };
}
