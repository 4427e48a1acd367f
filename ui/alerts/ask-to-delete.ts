import { errorField } from '#core/errors/error-fields.ts';
import { type DeletedRecord, whatGoesWith } from '#core/local-data/what-goes-with.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { order } from '#platform/order.ts';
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
}

export async function askToDelete({ failureTitle, run, record, ...question }: Deletion): Promise<void> {
  let alongside: string[] = [];
  try {
    if (record) alongside = await order(whatGoesWith)(record);
  } catch (error) {
    // Whoever has waited in vain does something else by now, and the page has told him.
    if (errorField(error, 'code') === 'order_lapsed') return;
  }
  const message = [question.message, ...alongside].join('\n');
  const confirmLabel = i18n.t('common:actions.delete');
  if (!(await confirmAction({ confirmLabel, ...question, message }))) return;
  try {
    await run();
  } catch (error) {
    await showOperationError(failureTitle, error);
  }
}
