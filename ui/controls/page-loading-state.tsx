import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './page-loading-state.module.css';
import { Spinner } from './spinner.tsx';
import { Text } from './text.tsx';

/** Stands in for the content of a page or sheet while it loads. */
export function PageLoadingState({ label }: { label?: string }) {
  const { t } = useTranslation('common');
  const text = label ?? t('loading');
  return (
    <div className={styles.block}>
      <div className={styles.group} role="progressbar" aria-label={text}>
        <Spinner className={styles.spinner} />
        <Text lines={1} className={styles.text}>
          {text}
        </Text>
      </div>
    </div>
  );
}
