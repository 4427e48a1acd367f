/*
 * Shows a message's text in a sheet whose save button copies all of it. The sheet keeps no open
 * state of its own: the caller holds `text` and has to set it to null in `onClose`. An empty
 * string still opens the sheet, but leaves nothing to copy.
 */
import { useChatLook } from '#ai/chat/chat-look.ts';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-message-selection-sheet.module.css';
import { copyMessageText } from './copy-message-text.ts';

interface AIMessageSelectionSheetProps {
  /** Null: the sheet is closed. */
  text: string | null;
  onClose: () => void;
}

/** A whole message, to select from freely. */
export function AIMessageSelectionSheet({ text, onClose }: AIMessageSelectionSheetProps) {
  const { t } = useTranslation('ai');
  const { colors } = useChatLook();
  return (
    <FormSheet
      visible={text !== null}
      title={t('chat.selectText')}
      closeLabel={t('chat.closeSelection')}
      saveLabel={t('chat.copyAll')}
      canSave={text !== ''}
      frameStyle={colors}
      onSave={() => void copyMessageText(text ?? '')}
      onClose={onClose}
    >
      <Text className={styles.text}>{text}</Text>
    </FormSheet>
  );
}
