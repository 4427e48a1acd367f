import { causeChain, member } from '#core/errors/error-fields.ts';
import { sharedState } from '#platform/shared-state.ts';

const lastFailure = sharedState<object | null>('sync/diagnostic', null);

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
  lastFailure.set({ time: new Date().toISOString(), stage, ...extra, causes });
}

/** Empty when no sync has failed since the start. */
export function getSyncDiagnosticText(): string {
  const failure = lastFailure.get();
  return failure ? JSON.stringify(failure, null, 2) : '';
}
