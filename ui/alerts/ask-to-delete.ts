import { i18n } from '#core/localization/i18n.ts';
import { confirm } from './confirm.ts';
import { showFailure } from './show-failure.ts';

interface Deletion {
  title: string;
  message: string;
  /** Stands above the reason when it can't be done. */
  failureTitle: string;
  run: () => Promise<unknown>;
}

export async function askToDelete({ title, message, failureTitle, run }: Deletion): Promise<void> {
  if (!(await confirm({ title, message, confirmLabel: i18n.t('common:actions.delete') }))) return;
  try {
    await run();
  } catch (error) {
    await showFailure(failureTitle, error);
  }
}
