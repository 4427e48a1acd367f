import { AppError } from '#core/errors/app-error.ts';

type SnippetGroupErrorCode =
  'nameRequired' | 'duplicateName' | 'groupNotFound' | 'snippetNotFound' | 'destinationInvalid';

export class SnippetGroupStorageError extends AppError {
  override name = 'SnippetGroupStorageError';
  readonly code: SnippetGroupErrorCode;

  constructor(code: SnippetGroupErrorCode) {
    super(`snippets:groupManagement.errors.${code}`);
    this.code = code;
  }
}
