import type { Failure } from '#contract/failure.ts';
import { type HostKeyErrorCode, type LoginErrorCode, loginMessages } from '#contract/ssh/login-errors.ts';
import type { ChangedHostKey, ConnectError, FailedLogin } from '#contract/ssh/session.ts';

export type SSHHostKeyDetails = ChangedHostKey & { code: HostKeyErrorCode };

export type SSHAuthenticationDetails = FailedLogin & { code: LoginErrorCode };

/** The server's key must be accepted by the user first. */
export class SSHHostKeyError extends Error {
  override name = 'SSHHostKeyError';
  readonly details: SSHHostKeyDetails;

  constructor(details: SSHHostKeyDetails) {
    super(details.code === 'ssh_host_key_changed' ? 'SSH host key changed.' : 'SSH host key is unknown.');
    this.details = details;
  }
}

/** A server on the way wants another login, or one at all. */
export class SSHAuthenticationError extends Error {
  override name = 'SSHAuthenticationError';
  readonly details: SSHAuthenticationDetails;
  readonly debugLog: string[] | undefined;

  constructor(details: SSHAuthenticationDetails, debugLog?: string[]) {
    super(loginMessages[details.code]);
    this.details = details;
    this.debugLog = debugLog;
  }
}

type PlainConnectError = Pick<ConnectError, 'code' | 'message' | 'debugLog'> & {
  details?: Failure['details'];
};

/** Any other failure, named after the engine's code. */
export class SSHConnectError extends Error {
  readonly debugLog: string[] | undefined;
  readonly details: Failure['details'];

  constructor({ code, message, debugLog, details }: PlainConnectError) {
    super(message);
    this.name = code;
    this.debugLog = debugLog;
    this.details = details;
  }
}

export function connectionError(error: ConnectError): Error {
  // Without its details a failure can't become a question to the user.
  if (isAboutHostKey(error) && error.details) {
    return new SSHHostKeyError({ ...error.details, code: error.code });
  }
  if (isAboutLogin(error) && error.details) {
    return new SSHAuthenticationError({ ...error.details, code: error.code }, error.debugLog);
  }
  return new SSHConnectError(error as PlainConnectError);
}

const isAboutHostKey = (
  error: ConnectError,
): error is Extract<ConnectError, { code: SSHHostKeyDetails['code'] }> =>
  error.code === 'ssh_host_key_unknown' || error.code === 'ssh_host_key_changed';

const isAboutLogin = (error: ConnectError): error is Extract<ConnectError, { code: LoginErrorCode }> =>
  error.code in loginMessages;
