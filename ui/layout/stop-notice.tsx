import { useEffect, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import { Button } from '#ui/controls/button.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './stop-notice.module.css';

/** Above everything: this page can't go on, and what helps. What it has shown can still be read behind it. */
export function StopNotice({ reason }: { reason: 'takenOver' | 'ended' | 'unreachable' }) {
  const { t } = useTranslation('page');
  const dialog = useRef<HTMLDialogElement>(null);
  const title = useId();
  useEffect(() => dialog.current?.showModal(), []);
  // Beside the app: an open layer hides that from screen readers.
  return createPortal(
    <dialog ref={dialog} className={styles.notice} aria-labelledby={title} closedby="none">
      <Text as="h1" variant="subtitle" id={title} className={styles.title}>
        {t(`${reason}.title`)}
      </Text>
      <Text as="p" className={styles.description}>
        {t(`${reason}.description`)}
      </Text>
      {reason === 'unreachable' ? (
        <Spinner />
      ) : (
        <Button label={t(`${reason}.action`)} onClick={() => location.reload()} />
      )}
    </dialog>,
    document.body,
  );
}
