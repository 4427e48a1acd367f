import { askingAssistants, assistantHostKey } from '#core/asking-assistants.ts';
import { i18n } from '#core/localization/i18n.ts';

/** Who works in another window sees that the assistant waits for him. */
export function showInTitle(): void {
  const show = () => {
    const isAsking = askingAssistants.get().length > 0 || assistantHostKey.get() !== null;
    document.title = isAsking ? `${i18n.t('ai:chat.waitsForYou')} · Velmora` : 'Velmora';
  };
  askingAssistants.listen(show);
  assistantHostKey.listen(show);
  i18n.listen(show);
  show();
}
