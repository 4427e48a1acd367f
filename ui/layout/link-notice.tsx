import { use, useEffect, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { onceSeenFor } from '#ui/controls/once-seen-for.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './link-notice.module.css';
import { LinkContext, useLinkState } from './link-state.ts';
import { StopNotice } from './stop-notice.tsx';

/** In milliseconds. A short break goes unnoticed. */
const patience = 1000;
/** Long enough to be read by somebody who has just come back. */
const newsTime = 10_000;

/** Says that the host is away, what wasn't done meanwhile, or that this page is no longer the app. */
export function LinkNotice() {
  const { t } = useTranslation('page');
  const state = useLinkState();
  const link = use(LinkContext);
  const isConnected = state === 'connected';
  const isAwayForLong = useLasts(!isConnected, patience);
  const lapsed = useSyncExternalStore(link.lapsedOrders.listen, link.lapsedOrders.get);
  const [toldLapsed, setToldLapsed] = useState(lapsed);
  useEffect(() => {
    if (!isConnected) return;
    return onceSeenFor(newsTime, () => setToldLapsed(lapsed));
  }, [isConnected, lapsed]);
  // What is below it can be read, and pressed: so its text goes, until there is more to tell.
  const isRead = useLasts(state === 'away', newsTime, lapsed);

  if (state === 'taken-over') return <StopNotice reason="takenOver" onAction={() => link.takeOver()} />;
  if (state === 'ended') return <StopNotice reason="updated" onAction={() => location.reload()} />;
  const hasNews = lapsed !== toldLapsed;
  // Over every layer, and heard there too.
  return createPortal(
    <div className={styles.place} role="status" aria-live="polite">
      {(isAwayForLong || hasNews) && (
        <div className={styles.notice}>
          {!isConnected && <Spinner />}
          <div>
            {state === 'away' && <p className={styles.title}>{t('unreachable.title')}</p>}
            {!isConnected && !isRead && (
              <p>{t(state === 'away' ? 'unreachable.description' : 'reconnecting')}</p>
            )}
            {hasNews && !isRead && <p>{t('lapsed')}</p>}
          </div>
        </div>
      )}
    </div>,
    document.body,
  );
}

/** `news` begins it anew. */
function useLasts(condition: boolean, milliseconds: number, news?: unknown): boolean {
  const [lasts, setLasts] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useEffect(() => {
    if (!condition) return;
    const stop = onceSeenFor(milliseconds, () => setLasts(true));
    return () => {
      stop();
      setLasts(false);
    };
  }, [condition, milliseconds, news]);
  return lasts;
}
