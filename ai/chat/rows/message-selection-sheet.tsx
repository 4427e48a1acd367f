import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { copyMessageText } from './copy-message-text.ts';
import styles from './message-selection-sheet.module.css';

interface MessageSelectionSheetProps {
  /** Null: the sheet is closed. */
  text: string | null;
  onClose: () => void;
}

/** A whole message, to select from freely. */
export function MessageSelectionSheet({ text, onClose }: MessageSelectionSheetProps) {
  const { t } = useTranslation('ai');
  return (
    <FormSheet
      visible={text !== null}
      title={t('chat.selectText')}
      closeLabel={t('chat.closeSelection')}
      saveLabel={t('chat.copyAll')}
      canSave={text !== ''}
      onSave={() => void copyMessageText(text ?? '')}
      onClose={onClose}
    >
      <Text className={styles.text}>{text}</Text>
    </FormSheet>
  );
}
