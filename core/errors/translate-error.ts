import { failureWords, toldByServer } from '#contract/failure.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { AppError } from './app-error.ts';
import { findReason, reasonByName } from './classify-error.ts';
import { causeChain, deepestCause, errorField, member, rawErrorMessage, reasonOf } from './error-fields.ts';
import { reportError } from './report-error.ts';

/** The text that the user sees for anything that was thrown. Never throws. */
export function translateError(error: unknown, fallback: TextKey = 'errors:generic'): string {
  const expected = error instanceof AppError;
  if (!expected || error.cause) reportError(error);

  const lines = new Set<string>();
  collectLines(error, lines);
  if (!expected) {
    const reason = findReason(error) ?? wordsFor(error);
    // Nobody but the log needs to know how a keyring has failed, and words that only stand for a reason say nothing beside its text.
    const details = reason && isWhole.has(reason.key) ? [] : [...lines].filter((line) => !reasons.has(line));
    if (reason) return [...new Set([i18n.t(reason.key, reason.values), ...details])].join('\n');
  }
  return [...lines].join('\n') || i18n.t(fallback);
}

/** What the system, a library or the browser says never stands alone. */
function wordsFor(error: unknown): { key: TextKey; values?: undefined } | null {
  if (isCancelledError(error)) return { key: 'errors:cancelled' };
  const isForeign =
    /^(?:E[A-Z]|HPE_)/.test(errorField(error, 'code')) || /^[A-Z]\w+Error$/.test(errorField(error, 'name'));
  return isForeign ? { key: 'errors:generic' } : null;
}

const isWhole = new Set<TextKey>(['errors:secretUnreadable', 'errors:secretLost']);

const reasons = new Set<string>(Object.values(failureWords));

/** What the user has cancelled needs no message. */
export function isCancelledError(error: unknown): boolean {
  return causeChain(error).some((cause) =>
    /\b(?:cancell?ed|aborted|aborterror|err_cancell?ed|NSURLErrorCancelled)\b/i.test(
      // The message counts where nothing else tells the reason: it may name a file "cancelled.txt".
      [errorField(cause, 'name'), reasonOf(cause) || rawErrorMessage(cause)].join(' '),
    ),
  );
}

/** One line for each thing that the error and its causes tell. */
function collectLines(error: unknown, lines: Set<string>, seen = new Set<unknown>(), depth = 0): void {
  if (error === undefined || error === null || seen.has(error) || depth >= deepestCause) return;
  seen.add(error);
  const named = reasonByName(error);
  const line =
    error instanceof AppError
      ? appErrorText(error)
      : named
        ? i18n.t(named.key, named.values)
        : summary(error);
  if (line) lines.add(line);
  const parts = member(error, 'errors');
  for (const next of [
    member(error, 'cause'),
    ...(Array.isArray(parts) ? parts : []),
    named ? rawErrorMessage(member(error, 'details')) : member(error, 'details'),
  ]) {
    collectLines(next, lines, seen, depth + 1);
  }
}

const appErrorText = (error: AppError): string =>
  error.userMessage ?? i18n.t(error.translationKey, error.values);

function summary(error: unknown): string {
  const code = errorField(error, 'code');
  if (code === toldByServer && rawErrorMessage(member(error, 'details'))) return '';
  const status = errorField(error, 'status') || errorField(error, 'statusCode');
  const message = rawErrorMessage(error);
  // Errors of the browser have the code 0 when they have none, and those of files begin with theirs.
  const isTold = code === '0' || code === 'ERR_SQLITE_ERROR' || message.startsWith(`${code}:`);
  const isStatusTold = message.includes(`HTTP ${status}`);
  return [!isTold && code, status && !isStatusTold && `HTTP ${status}`, message].filter(Boolean).join(': ');
}
