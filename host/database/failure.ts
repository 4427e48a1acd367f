import type { Failure } from '#contract/failure.ts';

export function failure(code: string, message: string, cause?: unknown): Failure {
  return Object.assign(new Error(message, { cause }), { code });
}
