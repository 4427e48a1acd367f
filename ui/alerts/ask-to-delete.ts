import type { Alert } from '#contract/platform.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from './confirm-action.ts';
import { showOperationError } from './show-operation-error.ts';

interface Deletion {
  title: string;
  message: string;
  /** "Delete", when not given. */
  confirmLabel?: string;
  /** Stands above the reason when it can't be done. */
  failureTitle: string;
  run: () => Promise<unknown>;
  colorScheme?: Alert<string>['colorScheme'];
}

export async function askToDelete({ failureTitle, run, ...question }: Deletion): Promise<void> {
  if (!(await confirmAction({ confirmLabel: i18n.t('common:actions.delete'), ...question }))) return;
  try {
    await run();
  } catch (error) {
    await showOperationError(failureTitle, error);
  }
}
