import { CircleAlert } from 'lucide-react';
import styles from './form-message.module.css';
import { Text } from './text.tsx';

/** Why a form could not be saved or filled. Draws nothing without a message. */
export function FormMessage({ message }: { message: string | null }) {
  return (
    <div role="alert">
      {message && (
        <div className={styles.message}>
          <CircleAlert size={18} className={styles.icon} />
          <Text className={styles.text}>{message}</Text>
        </div>
      )}
    </div>
  );
}
