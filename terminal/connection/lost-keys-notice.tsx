import { useEffect, useState } from 'react';
import { keysLost } from '#ui/controls/steady-input.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './lost-keys-notice.module.css';

/** In milliseconds. */
const timeToRead = 5000;

/** Where the text would have come: the start of its line has gone to a lost shell, or nowhere. */
export function LostKeysNotice() {
  const { t } = useTranslation('terminal');
  const [isShown, setIsShown] = useState(false);
  useEffect(() => {
    let timer = 0;
    const unlisten = keysLost.listen(() => {
      setIsShown(true);
      clearTimeout(timer);
      timer = window.setTimeout(() => setIsShown(false), timeToRead);
    });
    return () => {
      unlisten();
      clearTimeout(timer);
    };
  }, []);
  return (
    <p role="status" className={styles.notice}>
      {isShown && t('connection.keysLost')}
    </p>
  );
}
