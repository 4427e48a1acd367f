import {
  createFailure,
  type Failure,
  type FailureName,
  type FailurePlace,
  failureWords,
  namedFailure,
} from '#contract/failure.ts';
import { joinAddress } from '#contract/server-address.ts';
import type { SSHServer } from '#contract/ssh/connection.ts';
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

export function loginFailure(server: SSHServer, code: LoginErrorCode, challenge?: Questions): ConnectFailure {
  const { hostId, host, port, name } = server;
  const details = {
    hostId,
    host,
    port,
    ...(name && { name }),
    ...(challenge && { challenge }),
    ...(code === 'ssh_key_refused' && refusedKey(server)),
  };
  return new ConnectFailure({ code, message: loginMessages[code], details });
}

/** Which key was refused, and where. */
export const refusedKey = ({ username, name, host, credential }: SSHServer) => ({
  username,
  server: name || host,
  place: { kind: 'key', name: 'SSH', ...credential } satisfies FailurePlace,
});

interface Hop {
  host: string;
  port: number;
  place: FailurePlace;
}

/** What went wrong with a proxy or jump host, told as such. All else that failed there is to be put right there, too. */
export function hopFailure(error: unknown, { host, port, place }: Hop): unknown {
  const answer = connectError(error);
  const { code, message, details } = answer;
  if (code === 'cancelled' || isAboutServer(answer)) return error;
  const name = hopFailures[code] ?? (isSystemCode(code) ? 'hop_unreachable' : null);
  if (name)
    return namedFailure(name, {
      theirWords: name === 'hop_unreachable' ? message : joinAddress(host, port),
      place,
    });
  return new ConnectFailure({ ...answer, details: { place, ...details } } as ConnectError);
}

/** It names the server itself. */
const isAboutServer = ({ details }: ConnectError) => Boolean(details && 'host' in details);

const hopFailures: Partial<Record<string, FailureName>> = {
  ECONNREFUSED: 'hop_refused',
  ETIMEDOUT: 'hop_silent',
  ENOTFOUND: 'hop_not_found',
  EAI_AGAIN: 'hop_not_found',
};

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

export const hungUp: Loss = { message: failureWords.connectionClosed };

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
  const { code, message, details } = cause as Pick<Failure, 'message' | 'details'> & { code?: unknown };
  if (isSystemCode(code)) return { code, message };
  if (isName(code)) return { code, message, ...(details && { details }) };
  // The library gives a server's farewell the number of its reason.
  if (typeof code === 'number') return farewell(message);
  if (message === 'Connection lost before handshake') return connectError(namedFailure('no_ssh'));
  const missing = /no matching (.*)$/i.exec(message)?.[1];
  if (missing) return connectError(namedFailure('no_common_encryption', { theirWords: missing }));
  return { code: 'ssh_connect_failed', message };
}

/** The answer of `connectError` as a call rejects with it. A refused HTTP request keeps its status. */
export function asRejection(error: unknown): Failure {
  if ((error as Failure).status) return error as Failure;
  const { code, message, details } = connectError(error);
  return Object.assign(createFailure(message, code === 'ssh_connect_failed' ? {} : { code }), {
    ...(details && { details }),
  });
}

const isSystemCode = (code: unknown): code is `E${string}` =>
  typeof code === 'string' && /^E(?!RR_)[A-Z]+$/.test(code);

/** The only codes in small letters that a failure without an answer of its own has. */
const isName = (code: unknown): code is Exclude<FailureName, LoginErrorCode> =>
  typeof code === 'string' && /^[a-z_]+$/.test(code);

function farewell(theirWords: string): ConnectError {
  // As OpenSSH says it.
  if (theirWords.startsWith('Too many authentication failures'))
    return connectError(namedFailure('logins_used_up'));
  return {
    code: 'ssh_connect_failed',
    message: 'connection closed by the server',
    details: { message: theirWords },
  };
}
