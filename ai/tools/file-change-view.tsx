import { useMemo } from 'react';
import { CodeBox } from '#ui/controls/code-box.tsx';
import { ExactText } from '#ui/controls/exact-text.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './file-change-view.module.css';
import { changedParts, type DifferenceLine, fileDifference } from './file-difference.ts';
import type { FileChange } from './tool-execution.ts';

const signs: Record<DifferenceLine['kind'], string> = { added: '+', removed: '−', same: ' ' };

/** All that a step changes in a file, line by line: the agent refuses changes that are too long to read. */
export function FileChangeView({ change }: { change: FileChange }) {
  const { t } = useTranslation('ai');
  const { before, after, existed } = change;
  const lines = useMemo(
    () => (existed ? changedParts(fileDifference(before, after)) : []),
    [before, after, existed],
  );
  if (!existed) {
    return (
      <div className={styles.change}>
        <Text className={styles.label}>{t('tools.createdContent')}</Text>
        <CodeBox>{after ? <ExactText text={after} /> : t('tools.empty')}</CodeBox>
      </div>
    );
  }
  return (
    <div className={styles.change}>
      <div className={styles.legend}>
        <Text className={styles.removed}>− {t('tools.originalContent')}</Text>
        <Text className={styles.added}>+ {t('tools.modifiedContent')}</Text>
      </div>
      <CodeBox>
        {lines.map((line, index) => {
          if (typeof line === 'number') {
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name.
              <span key={index} className={`${styles.line} ${styles.unchanged}`}>
                {t('tools.unchangedLines', { number: line })}
                {'\n'}
              </span>
            );
          }
          const { kind, text } = line;
          const Line = kind === 'added' ? 'ins' : kind === 'removed' ? 'del' : 'span';
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other name.
            <Line key={index} className={`${styles.line} ${styles[kind]}`}>
              {signs[kind]} <ExactText text={text} />
              {'\n'}
            </Line>
          );
        })}
      </CodeBox>
    </div>
  );
}
