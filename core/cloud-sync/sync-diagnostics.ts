import { causeChain, member } from '#core/errors/error-fields.ts';

let lastFailure: object | null = null;

/** Keeps what the user may send along with a report: of the error only what holds no data of theirs. */
export function recordSyncDiagnostic(stage: string, cause: unknown, extra: object = {}): void {
  const causes = causeChain(cause)
    .filter((error) => typeof error === 'object')
    .map((error) =>
      Object.fromEntries(
        ['name', 'translationKey', 'status', 'statusCode']
          .map((field) => [field, member(error, field)])
          .filter(([, value]) => typeof value === 'string' || typeof value === 'number'),
      ),
    );
  lastFailure = { time: new Date().toISOString(), stage, ...extra, causes };
}

/** Empty when no sync has failed since the start. */
export const getSyncDiagnosticText = (): string => (lastFailure ? JSON.stringify(lastFailure, null, 2) : '');
