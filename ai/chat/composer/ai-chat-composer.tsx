import { ArrowUp, Plus, Square } from 'lucide-react';
import { useEffect, useEffectEvent, useRef } from 'react';
import { openQuestion } from '#ai/chat/cards/read-question.ts';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { hasOnScreenKeyboard } from '#platform/page/keyboard.ts';
import { toast } from '#ui/controls/toast.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './ai-chat-composer.module.css';
import { AIChatRuntimeControls } from './ai-chat-runtime-controls.tsx';
import { AIMentionInput, type MentionInputHandle } from './ai-mention-input.tsx';

/** The band at the foot of a chat. Questions can be sent while the assistant works: they wait for their turn. */
export function AIChatComposer() {
  const { t } = useTranslation('ai');
  const chat = useAIChat();
  const busy = useChatState((state) => state.busy);
  const hasText = useChatState(({ draft }) => draft.text.trim() !== '');
  const editing = useChatState((state) => state.editing);
  const hasContext = useChatState(({ scope }) => scope.kind === 'global');
  const isAsked = useChatState((state) => openQuestion(state) !== null);
  const input = useRef<MentionInputHandle>(null);
  /** It comes to the place of the button that has sent the question, which is easily tapped twice. */
  const canStop = useIsSeen(busy);
  const mustWait = busy && editing !== null && editing.status !== 'queued';

  /** What is typed next belongs to the next question, also when a button goes. An on-screen keyboard would cover the chat. */
  const takeFocus = () => {
    if (!hasOnScreenKeyboard()) input.current?.focus();
  };
  useEffect(takeFocus, []);
  const takeFreeFocus = useEffectEvent(() => {
    if (document.activeElement === document.body) takeFocus();
  });
  useEffect(() => {
    if (!isAsked) takeFreeFocus();
  }, [isAsked]);
  const submit = () => {
    takeFocus();
    // Only a change of a waiting question rejects: it has had its turn meanwhile.
    return chat
      .submit()
      .catch((error) =>
        toast.error(i18n.t('ai:chat.queueOperationFailed'), { description: translateError(error) }),
      );
  };
  return (
    <div className={styles.band}>
      <div className={styles.box}>
        <AIMentionInput key={editing?.id ?? 'composer'} ref={input} disabled={mustWait} />
        <div className={styles.controls}>
          {hasContext && !editing && (
            <button
              type="button"
              className={styles.context}
              aria-label={t('mentionInput.selectContext')}
              onClick={() => input.current?.openContextPicker()}
            >
              <Plus size={20} />
            </button>
          )}
          <span className={styles.space} />
          {!editing && <AIChatRuntimeControls />}
          {busy && (
            <button
              type="button"
              className={styles.stop}
              aria-label={t('chat.cancelRequest')}
              aria-disabled={!canStop}
              onClick={() => {
                takeFocus();
                void chat.cancel();
              }}
            >
              <Square size={14} fill="currentColor" />
            </button>
          )}
          {(!busy || hasText || editing) && (
            <button
              type="button"
              className={styles.send}
              aria-label={t(editing ? 'chat.submitEdit' : 'chat.send')}
              disabled={!hasText || mustWait}
              onClick={() => void submit()}
            >
              <ArrowUp size={20} strokeWidth={2.4} />
            </button>
          )}
        </div>
      </div>
    </div>
  );
}
