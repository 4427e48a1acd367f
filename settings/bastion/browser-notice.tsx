import { Button } from '#ui/controls/button.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './browser-notice.module.css';

/** Stands above a form while the user is wanted in the browser. */
export function BrowserNotice({ text, onCancel }: { text: string; onCancel: () => void }) {
  const { t } = useTranslation('common');
  return (
    <div role="status" className={styles.notice}>
      <Spinner size={18} />
      <Text className={styles.text}>{text}</Text>
      <Button variant="secondary" size="sm" label={t('actions.cancel')} onClick={onCancel} />
    </div>
  );
}
