import { useEffect, useEffectEvent, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { Screen } from '#ui/controls/screen.tsx';

interface SignInReturnProps {
  /** What the browser has come back from. Null: nothing waits for it any more. */
  result: Promise<unknown> | null;
  waitingLabel: string;
  failureTitle: string;
  expired: string;
  action: { label: string; onPress: () => void };
  onDone: () => void;
}

/** Stands in front while the app completes what the user has allowed in the browser. */
export function SignInReturn({
  result,
  waitingLabel,
  failureTitle,
  expired,
  action,
  onDone,
}: SignInReturnProps) {
  const [failure, setFailure] = useState(result ? null : expired);
  const finish = useEffectEvent(onDone);
  useEffect(() => {
    let isShown = true;
    result?.then(
      () => isShown && finish(),
      (error) => isShown && setFailure(translateError(error)),
    );
    return () => {
      isShown = false;
    };
  }, [result]);
  return (
    <Screen edges={['top', 'left', 'right', 'bottom']}>
      {failure === null ? (
        <PageLoadingState label={waitingLabel} />
      ) : (
        <EmptyState
          title={failureTitle}
          description={failure}
          actionLabel={action.label}
          onAction={action.onPress}
        />
      )}
    </Screen>
  );
}
