import { Button } from './button.tsx';
import styles from './form-notice.module.css';
import { Spinner } from './spinner.tsx';
import { Text } from './text.tsx';

interface FormNoticeProps {
  text: string;
  /** Something goes on until the action ends it. */
  busy?: boolean;
  actionLabel: string;
  onAction: () => void;
}

/** Stands above a form: what the user should know of it, and what he can do about it. */
export const FormNotice = ({ text, busy = false, actionLabel, onAction }: FormNoticeProps) => (
  <div role="status" className={styles.notice}>
    {busy && <Spinner size={18} />}
    <Text className={styles.text}>{text}</Text>
    <Button variant="secondary" size="sm" label={actionLabel} onClick={onAction} />
  </div>
);
