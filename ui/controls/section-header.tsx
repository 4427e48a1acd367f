import { ChevronRight } from 'lucide-react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { classNames } from './class-names.ts';
import styles from './section-header.module.css';
import { Text } from './text.tsx';

interface SectionHeaderProps {
  title: string;
  /** A short text at the right end, such as a count. */
  detail?: string | undefined;
  expanded?: boolean;
  /** Makes the header a control that folds its section; the caller keeps `expanded`. */
  onPress?: () => void;
  /** `label`: a small caption above a group. `row`: a row of the list. */
  appearance?: 'label' | 'row';
}

export function SectionHeader({
  title,
  detail,
  expanded = false,
  onPress,
  appearance = 'label',
}: SectionHeaderProps) {
  const { t } = useTranslation('common');
  const content = (
    <>
      {/* The end of a group's path often is all that tells it from the next one. */}
      <Text lines={4} className={styles.title}>
        {title}
      </Text>
      <span className={styles.end}>
        {detail && <span className={appearance === 'row' ? styles.badge : styles.detail}>{detail}</span>}
        {onPress && (
          <ChevronRight
            size={15}
            strokeWidth={2.2}
            className={classNames(styles.chevron, expanded && styles.expanded)}
          />
        )}
      </span>
    </>
  );
  const className = classNames(styles.header, styles[appearance]);

  if (!onPress) {
    return <h2 className={className}>{content}</h2>;
  }
  return (
    <button
      type="button"
      className={classNames(className, styles.control)}
      aria-expanded={expanded}
      aria-label={t(expanded ? 'accessibility.collapseSection' : 'accessibility.expandSection', { title })}
      onClick={onPress}
    >
      {content}
    </button>
  );
}
