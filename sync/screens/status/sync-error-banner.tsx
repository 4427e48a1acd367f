import { useEffect, useRef } from 'react';
import { Button } from '#ui/controls/button.tsx';
import { FormMessage } from '#ui/controls/form-message.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { copySyncError } from './copy-sync-error.ts';
import styles from './sync-error-banner.module.css';

/** Draws nothing without a message. A new one is scrolled to. */
export function SyncErrorBanner({ message }: { message: string | null }) {
  const { t } = useTranslation('sync');
  const banner = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (message) banner.current?.scrollIntoView({ block: 'nearest' });
  }, [message]);
  if (!message) return null;
  return (
    <div ref={banner} className={styles.banner}>
      <FormMessage message={message} />
      <Button
        variant="ghost"
        size="sm"
        label={t('settings.copyError')}
        className={styles.copy}
        onClick={() => void copySyncError(message)}
      />
    </div>
  );
}
