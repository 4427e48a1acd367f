import { useEffect, useState } from 'react';
import { Spinner } from '#ui/controls/spinner.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './link-notice.module.css';
import { useLinkState } from './link-state.ts';
import { StopNotice } from './stop-notice.tsx';

/** A short break goes unnoticed. */
const patience = 1000;

/** Says that the host is away or that this page has lost its sessions. */
export function LinkNotice() {
  const { t } = useTranslation('page');
  const state = useLinkState();
  const isAwayForLong = useLasts(state === 'reconnecting', patience);

  if (state === 'taken-over') return <StopNotice reason="takenOver" />;
  if (state === 'ended') return <StopNotice reason="ended" />;
  return (
    <div className={styles.place} role="status">
      {isAwayForLong && (
        <div className={styles.notice}>
          <Spinner />
          {t('reconnecting')}
        </div>
      )}
    </div>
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
