import { deepestCause, errorField, member, rawErrorMessage } from '#core/errors/error-fields.ts';
import { setUserErrorReporter } from '#core/errors/report-error.ts';
import { recordJSDiagnostic } from './engine-diagnostics.ts';

const maxTextLength = 16_000;
const maxRememberedTexts = 100;

/** From now on every reported error goes to the diagnostics log. */
export function startErrorCapture(): void {
  const recorded = new Set<string>();
  setUserErrorReporter((error) => {
    const text = errorTexts(error).join('\nCaused by: ').slice(0, maxTextLength);
    // What fails in a loop would soon fill the log.
    if (!text || recorded.has(text)) return;
    if (recorded.size >= maxRememberedTexts) recorded.clear();
    recorded.add(text);
    void recordJSDiagnostic('handled-error', text);
  });
}

/** For what nobody has caught. */
export function recordUncaughtError(error: unknown): void {
  void recordJSDiagnostic('js-error', errorText(error));
}

/** The error, then its cause, then the errors that it sums up. */
function errorTexts(error: unknown, seen = new Set<unknown>(), depth = 0): string[] {
  if (error === undefined || error === null || depth >= deepestCause || seen.has(error)) return [];
  seen.add(error);
  const parts = member(error, 'errors');
  return [
    errorText(error),
    ...[member(error, 'cause'), ...(Array.isArray(parts) ? parts : [])].flatMap((next) =>
      errorTexts(next, seen, depth + 1),
    ),
  ];
}

function errorText(error: unknown): string {
  if (error instanceof Error) {
    return [`${error.name}: ${error.message}`, error.stack].filter(Boolean).join('\n');
  }
  if (typeof error !== 'object' || error === null) return String(error);
  const stack = member(error, 'stack');
  const parts = [errorField(error, 'name'), errorField(error, 'code'), rawErrorMessage(error), stack];
  return parts.filter((part) => typeof part === 'string' && part !== '').join('\n') || 'Unknown error';
}
