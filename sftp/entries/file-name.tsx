import { classNames } from '#ui/controls/class-names.ts';
import { Text, type TextProps } from '#ui/controls/text.tsx';
import styles from './file-name.module.css';
import { shownName } from './remote-names.ts';

interface FileNameProps extends Omit<TextProps, 'children' | 'lines'> {
  /** Or a path. */
  name: string;
}

const endLength = 12;
/** No letter is torn apart that consists of several signs. */
const plainEnd = /^.{11,255}[\w./() -]{13}$/;

/** In one line, which is cut in the middle: backups and logs differ at the end of their names. */
export function FileName({ name, className, ...rest }: FileNameProps) {
  const shown = shownName(name);
  if (!plainEnd.test(shown))
    return (
      <Text lines={1} className={className} {...rest}>
        {shown}
      </Text>
    );
  return (
    <Text className={classNames(styles.name, className)} {...rest}>
      <span className={styles.start}>{shown.slice(0, -endLength)}</span>
      <span className={styles.end}>{shown.slice(-endLength)}</span>
    </Text>
  );
}
