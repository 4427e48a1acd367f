import { classNames } from './class-names.ts';
import styles from './spinner.module.css';

interface SpinnerProps {
  size?: number;
  className?: string | undefined;
}

/** Takes the colour of the text around it. Whoever shows it says what is being waited for. */
export function Spinner({ size = 20, className }: SpinnerProps) {
  return (
    <span
      aria-hidden="true"
      className={classNames(styles.spinner, className)}
      style={{ width: size, height: size }}
    />
  );
}
