import type { Alert } from '#contract/platform.ts';
import { type DeletedRecord, whatGoesWith } from '#core/local-data/what-goes-with.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from './confirm-action.ts';
import { showOperationError } from './show-operation-error.ts';

interface Deletion {
  title: string;
  message: string;
  /** Of the synced library. The question then names what goes along with it. */
  record?: DeletedRecord;
  /** "Delete", when not given. */
  confirmLabel?: string;
  /** Stands above the reason when it can't be done. */
  failureTitle: string;
  run: () => Promise<unknown>;
  colorScheme?: Alert<string>['colorScheme'];
}

export async function askToDelete({ failureTitle, run, record, ...question }: Deletion): Promise<void> {
  const alongside = record ? await whatGoesWith(record).catch(() => []) : [];
  const message = [question.message, ...alongside].join('\n');
  const confirmLabel = i18n.t('common:actions.delete');
  if (!(await confirmAction({ confirmLabel, ...question, message }))) return;
  try {
    await run();
  } catch (error) {
    await showOperationError(failureTitle, error);
  }
}
