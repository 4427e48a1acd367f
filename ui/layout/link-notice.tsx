import { use, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { Spinner } from '#ui/controls/spinner.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './link-notice.module.css';
import { LinkContext, useLinkState } from './link-state.ts';
import { StopNotice } from './stop-notice.tsx';

/** A short break goes unnoticed. */
const patience = 1000;

/** Says that the host is away, or that this page is no longer the app. */
export function LinkNotice() {
  const { t } = useTranslation('page');
  const state = useLinkState();
  const link = use(LinkContext);
  const isAwayForLong = useLasts(state !== 'connected', patience);

  if (state === 'taken-over') return <StopNotice reason="takenOver" onAction={() => link.takeOver()} />;
  if (state === 'ended') return <StopNotice reason="updated" onAction={() => location.reload()} />;
  // Over every layer, and heard there too.
  return createPortal(
    <div className={styles.place} role="status" aria-live="polite">
      {isAwayForLong && (
        <div className={styles.notice}>
          <Spinner />
          {t('reconnecting')}
        </div>
      )}
    </div>,
    document.body,
  );
}

function useLasts(condition: boolean, milliseconds: number): boolean {
  const [lasts, setLasts] = useState(false);
  useEffect(() => {
    if (!condition) return;
    const timer = setTimeout(() => setLasts(true), milliseconds);
    return () => {
      clearTimeout(timer);
      setLasts(false);
    };
  }, [condition, milliseconds]);
  return lasts;
}
