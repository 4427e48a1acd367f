import { createFailure, type Failure, failureWords } from '#contract/failure.ts';
import type { SSHAddress } from '#contract/ssh/connection.ts';
import { type LoginErrorCode, loginMessages } from '#contract/ssh/login-errors.ts';
import type { ConnectError, PlainConnectErrorCode, Questions } from '#contract/ssh/session.ts';

/** A connect that fails with an answer prepared for the user. */
export class ConnectFailure extends Error {
  readonly answer: ConnectError;

  constructor(answer: ConnectError) {
    super(answer.message);
    this.name = 'ConnectFailure';
    this.answer = answer;
  }
}

export function loginFailure(
  { hostId, host, port }: SSHAddress,
  code: LoginErrorCode,
  challenge?: Questions,
): ConnectFailure {
  const details = { hostId, host, port, ...(challenge && { challenge }) };
  return new ConnectFailure({ code, message: loginMessages[code], details });
}

/** `theirWords`: what a server has said, and addresses. See `Failure`. */
export function plainFailure(
  message: string,
  { code = 'ssh_connect_failed', theirWords }: { code?: PlainConnectErrorCode; theirWords?: string } = {},
) {
  return new ConnectFailure({ code, message, ...(theirWords && { details: { message: theirWords } }) });
}

export const cancelled = () => plainFailure(failureWords.cancelled, { code: 'cancelled' });

/** Why an open connection broke. */
export type Loss = Pick<Failure, 'message' | 'details'>;

export const hungUp: Loss = { message: 'The server closed the connection (ECONNRESET).' };

export function lossBy(error: unknown): Loss {
  const { message, ...rest } = connectError(error);
  const theirWords = 'details' in rest && rest.details && 'message' in rest.details && rest.details.message;
  return { message, ...(theirWords && { details: { message: theirWords } }) };
}

/** What `connect` answers for an error of any kind. */
export function connectError(error: unknown): ConnectError {
  if (error instanceof ConnectFailure) return error.answer;
  // Node tries several addresses of a name and joins their errors in one without a message.
  const cause = error instanceof AggregateError ? error.errors[0] : error;
  const { code, message } = cause as { code?: unknown; message: string };
  if (isSystemCode(code)) return { code, message };
  // The library gives a server's farewell the number of its reason.
  if (typeof code === 'number') return farewell(message);
  const plain = plainWords.find(([words]) => words.test(message));
  return { code: 'ssh_connect_failed', message: plain ? message.replace(...plain) : message };
}

/** The answer of `connectError` as a call rejects with it. A refused HTTP request keeps its status. */
export function asRejection(error: unknown): Failure {
  if ((error as Failure).status) return error as Failure;
  const { code, message } = connectError(error);
  const { details } = lossBy(error);
  return createFailure(message, {
    ...(code !== 'ssh_connect_failed' && { code }),
    ...(details?.message && { theirWords: details.message }),
  });
}

const isSystemCode = (code: unknown): code is `E${string}` =>
  typeof code === 'string' && /^E(?!RR_)[A-Z]+$/.test(code);

function farewell(theirWords: string): ConnectError {
  // As OpenSSH says it.
  if (theirWords.startsWith('Too many authentication failures')) {
    return {
      code: 'ssh_connect_failed',
      message: 'SSH authentication failed: the server allows no further attempt.',
    };
  }
  return {
    code: 'ssh_connect_failed',
    message: 'connection closed by the server',
    details: { message: theirWords },
  };
}

/** What the library says, and what a user can do something with. */
const plainWords: [RegExp, string][] = [
  [
    /^.*no matching (.*)$/i,
    'The server and this app know no common $1: one of them is much newer than the other.',
  ],
  [
    /^Connection lost before handshake$/,
    'The server closed the connection (ECONNRESET). Is this its SSH port?',
  ],
];
