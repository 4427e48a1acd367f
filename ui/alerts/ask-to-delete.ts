import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from './confirm-action.ts';
import { showOperationError } from './show-operation-error.ts';

interface Deletion {
  title: string;
  message: string;
  /** Stands above the reason when it can't be done. */
  failureTitle: string;
  run: () => Promise<unknown>;
}

export async function askToDelete({ title, message, failureTitle, run }: Deletion): Promise<void> {
  if (!(await confirmAction({ title, message, confirmLabel: i18n.t('common:actions.delete') }))) return;
  try {
    await run();
  } catch (error) {
    await showOperationError(failureTitle, error);
  }
}
