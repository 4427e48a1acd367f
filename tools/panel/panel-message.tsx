import type { Icon } from '#ui/controls/icon.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './panel-message.module.css';

interface PanelMessageProps {
  icon?: Icon;
  /**
   * Changes only the class of the text; the icon and the markup stay the same.
   */
  isFailure?: boolean;
  children: string;
}

/** In the middle of a panel that has nothing to list. */
export const PanelMessage = ({ icon: MessageIcon, isFailure = false, children }: PanelMessageProps) => (
  <div className={styles.block}>
    {MessageIcon && <MessageIcon size={22} />}
    <Text className={isFailure ? styles.failure : styles.text}>{children}</Text>
  </div>
);

export const PanelSpinner = () => (
  <div className={styles.block}>
    <Spinner />
  </div>
);
