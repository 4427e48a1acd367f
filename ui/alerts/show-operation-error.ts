import { translateError } from '#core/errors/translate-error.ts';
import { showMessage } from './show-message.ts';

export const showOperationError = (title: string, error: unknown): Promise<void> =>
  showMessage(title, translateError(error));
