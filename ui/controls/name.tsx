import { classNames } from './class-names.ts';
import styles from './name.module.css';
import { Text, type TextProps } from './text.tsx';

interface NameProps extends Omit<TextProps, 'children' | 'lines'> {
  /** Or a path. */
  name: string;
}

const longestEnd = 12;
/** No letter is torn apart that consists of several signs, or joins the one before it. */
const plainEnd = /^[\w./:@() \-\u3040-\u30ff\u4e00-\u9fff\uac00-\ud7a3]*$/;
/** In characters. Shorter ones have room, longer ones nowhere. */
const shortestName = 10;
const longestName = 255;

/** In one line, which is cut in the middle: servers, containers and files often differ only at the end of their names. */
export function Name({ name, className, ...rest }: NameProps) {
  const endLength = Math.min(longestEnd, Math.floor(name.length / 2));
  const isCuttable = name.length >= shortestName && name.length <= longestName;
  if (!isCuttable || !plainEnd.test(name.slice(-endLength - 1)))
    return (
      <Text lines={1} className={className} {...rest}>
        {name}
      </Text>
    );
  return (
    <Text className={classNames(styles.name, className)} {...rest}>
      <span className={styles.start}>{name.slice(0, -endLength)}</span>
      <span className={styles.end}>{name.slice(-endLength)}</span>
    </Text>
  );
}
