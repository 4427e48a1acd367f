import { Check, ChevronDown } from 'lucide-react';
import { useChatLook } from '#ai/chat/chat-look.ts';
import { chatProfile, modelOptions } from '#ai/chat/chat-state.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { NativeActionMenu } from '#ui/controls/native-action-menu.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-chat-runtime-controls.module.css';

/** Which of the profile's models answers in this chat. */
export function AIChatRuntimeControls() {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const { themeVariant } = useChatLook();
  const busy = useChatState((state) => state.busy);
  const settings = useChatState((state) => state.settings);
  const model = useChatState((state) => chatProfile(state)?.model ?? '');
  const options = settings ? modelOptions(settings) : [];
  const disabled = busy || options.length < 2;
  return (
    <NativeActionMenu
      title={t('chat.selectModel')}
      disabled={disabled}
      {...(themeVariant && { themeVariant })}
      actions={options.map((name) => ({
        id: name,
        title: name,
        ...(name === model && { icon: Check }),
        onPress: () => chat.changeModel(name),
      }))}
    >
      <button
        type="button"
        className={styles.pill}
        aria-label={`${t('chat.selectModel')}: ${model}`}
        disabled={disabled}
      >
        <Text lines={1} className={styles.name}>
          {model}
        </Text>
        {options.length > 1 && <ChevronDown size={13} className={styles.chevron} />}
      </button>
    </NativeActionMenu>
  );
}
