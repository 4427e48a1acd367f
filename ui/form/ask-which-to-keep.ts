import type { EditConflict, Side } from '#core/local-data/edit-conflict.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { QuestionQueue } from '#ui/controls/question-queue.ts';

/** What `EditConflictQuestion` shows. */
export const editConflictQueue = new QuestionQueue<EditConflict, Side>();

/** Null when the user looks away from the question. */
export async function askWhichToKeep(conflict: EditConflict): Promise<Side | null> {
  if (!conflict.isDeleted) return editConflictQueue.ask(conflict);
  return platform().alerts.show<Side>({
    title: i18n.t('common:editConflict.deletedTitle'),
    message: i18n.t('common:editConflict.deletedDescription'),
    buttons: [
      { id: 'theirs', label: i18n.t('common:editConflict.keepDeleted'), role: 'cancel' },
      { id: 'mine', label: i18n.t('common:editConflict.saveAgain'), role: 'default' },
    ],
    dismissible: true,
  });
}
