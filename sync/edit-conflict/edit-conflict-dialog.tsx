import { useEffect, useState } from 'react';
import { fileDifference } from '#ai/tools/file-difference.ts';
import type { Difference, EditConflict, Side } from '#core/local-data/edit-conflict.ts';
import { findRecordNames } from '#core/local-data/record-names.host.ts';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { Button } from '#ui/controls/button.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import question from '#ui/controls/question.module.css';
import { Text } from '#ui/controls/text.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { editConflictQueue } from '#ui/form/ask-which-to-keep.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { differenceLabel, differingText } from './difference-texts.ts';
import styles from './edit-conflict-dialog.module.css';

interface EditConflictDialogProps {
  visible: boolean;
  conflict: EditConflict;
}

/** What the user and somebody else have changed, for him to choose. */
export default function EditConflictDialog({ visible, conflict }: EditConflictDialogProps) {
  const { t } = useTranslation('common');
  return (
    <AppDialog
      visible={visible}
      accessibilityLabel={t('editConflict.title')}
      frameStyle={{ maxWidth: 760, background: 'var(--surface-raised)' }}
      onClose={() => editConflictQueue.answer(null)}
      onClosed={() => editConflictQueue.showNext()}
    >
      <Question conflict={conflict} />
    </AppDialog>
  );
}

function Question({ conflict: { differences } }: { conflict: EditConflict }) {
  const { t } = useTranslation('common');
  const [names, setNames] = useState<Record<string, string>>({});
  useEffect(() => {
    const values = differences.flatMap(({ mine, theirs }) => [mine, theirs]).flat();
    const ids = values.filter((value) => typeof value === 'string');
    findRecordNames(ids).then(setNames, () => {});
  }, [differences]);
  return (
    <div className={question.frame}>
      <h2 className={question.title}>{t('editConflict.title')}</h2>
      <Text as="p" className={question.note}>
        {t('editConflict.description')}
      </Text>
      <div className={styles.differences}>
        {differences.map((difference) => (
          <section key={difference.path.join()}>
            <Text as="h3" className={styles.field}>
              {differenceLabel(difference)}
            </Text>
            <Sides difference={difference} names={names} />
          </section>
        ))}
      </div>
      <fieldset className={question.buttons} aria-disabled={!useIsSeen(true)}>
        <Button
          variant="secondary"
          label={t('editConflict.keepTheirs')}
          onClick={() => editConflictQueue.answer('theirs')}
        />
        <Button label={t('editConflict.keepMine')} onClick={() => editConflictQueue.answer('mine')} />
      </fieldset>
    </div>
  );
}

function Sides({ difference, names }: { difference: Difference; names: Record<string, string> }) {
  const { t } = useTranslation('common');
  // The link drops what has no value; a secret has neither.
  if (!('mine' in difference || 'theirs' in difference)) {
    return <Text className={question.note}>{t('editConflict.secret')}</Text>;
  }
  const [theirs, mine] = [difference.theirs, difference.mine].map((value) =>
    differingText(difference, value, names),
  );
  const lines = fileDifference(theirs ?? '', mine ?? '');
  const side = (which: Side, own: 'added' | 'removed') => (
    <div className={styles.side}>
      <Text className={question.note}>{t(`editConflict.${which}`)}</Text>
      <div className={styles.text}>
        {lines
          .filter(({ kind }) => kind === own || kind === 'same')
          .map(({ kind, text }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else, and stay.
            <div key={index} className={classNames(kind === own && styles.own)}>
              {text || '\u00a0'}
            </div>
          ))}
      </div>
    </div>
  );
  return (
    <div className={styles.sides}>
      {side('theirs', 'removed')}
      {side('mine', 'added')}
    </div>
  );
}
