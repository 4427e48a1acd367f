import { askingAssistants, assistantHostKey } from '#core/asking-assistants.ts';
import { i18n } from '#core/localization/i18n.ts';
import { announce } from '#ui/controls/announce.ts';
import { nameWithNotice } from '#ui/sessions/use-asking-assistant.ts';

/** Who works in another window sees that the assistant waits for him, and who sees nothing hears it, wherever he is. */
export function tellThatAssistantWaits(): void {
  let wasAsking = false;
  const show = () => {
    const isAsking = askingAssistants.get().length > 0 || assistantHostKey.get() !== null;
    document.title = isAsking ? `${i18n.t('ai:chat.waitsForYou')} · Velmora` : 'Velmora';
    if (isAsking && !wasAsking) announce(nameWithNotice(i18n.t('terminalDock:aiAssistant'), true));
    wasAsking = isAsking;
  };
  askingAssistants.listen(show);
  assistantHostKey.listen(show);
  i18n.listen(show);
  show();
}
