import type { Failure } from '#contract/failure.ts';
import type { LinkError } from '#contract/link.ts';

const deepestCause = 6;

/** An error as it travels, with its causes. */
export function toLinkError(error: unknown, depth = 0): LinkError {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) };
  const { name, message, code, status, details, cause } = error as Failure;
  return {
    name,
    // Node joins several failed addresses into one error without a message.
    message: message || code || name,
    ...(typeof code === 'string' && { code }),
    ...(typeof status === 'number' && { status }),
    ...(isJSON(details) && { details }),
    ...(cause !== undefined && depth < deepestCause && { cause: toLinkError(cause, depth + 1) }),
  };
}

export function fromLinkError({ name, message, cause, ...rest }: LinkError): Failure {
  const error = new Error(message, cause && { cause: fromLinkError(cause) });
  Object.defineProperty(error, 'name', { value: name, configurable: true, writable: true });
  return Object.assign(error, rest);
}

function isJSON(details: unknown): details is Record<string, unknown> {
  try {
    return typeof details === 'object' && details !== null && JSON.stringify(details) !== undefined;
  } catch {
    return false;
  }
}
