import { failureWords } from '#contract/failure.ts';
import type { SSHAddress } from '#contract/ssh/connection.ts';
import type { ConnectError, LoginErrorCode, Questions } from '#contract/ssh/session.ts';

/** A connect that fails with an answer prepared for the user. */
export class ConnectFailure extends Error {
  readonly answer: ConnectError;

  constructor(answer: ConnectError) {
    super(answer.message);
    this.name = 'ConnectFailure';
    this.answer = answer;
  }
}

const loginMessages: Record<LoginErrorCode, string> = {
  ssh_username_required: 'SSH username is required.',
  ssh_password_required: 'SSH password is required.',
  ssh_private_key_passphrase_required: 'SSH private key passphrase is required.',
  ssh_private_key_passphrase_invalid: 'SSH private key passphrase is invalid.',
  ssh_auth_failed: 'SSH authentication failed.',
  ssh_keyboard_interactive_required: 'SSH keyboard-interactive authentication is required.',
  ssh_keyboard_interactive_failed: 'SSH keyboard-interactive authentication failed.',
};

export function loginFailure(
  { hostId, host, port }: SSHAddress,
  code: LoginErrorCode,
  challenge?: Questions,
): ConnectFailure {
  const details = { hostId, host, port, ...(challenge && { challenge }) };
  return new ConnectFailure({ code, message: loginMessages[code], details });
}

export function plainFailure(
  message: string,
  code: `E${string}` | 'ssh_connect_failed' = 'ssh_connect_failed',
) {
  return new ConnectFailure({ code, message });
}

export const cancelled = () => plainFailure(failureWords.cancelled);

/** What `connect` answers for an error of any kind. */
export function connectError(error: unknown): ConnectError {
  if (error instanceof ConnectFailure) return error.answer;
  // Node tries several addresses of a name and joins their errors in one without a message.
  const cause = error instanceof AggregateError ? error.errors[0] : error;
  const { code, message } = cause as NodeJS.ErrnoException;
  if (isSystemCode(code)) return { code, message };
  const plain = plainWords.find(([words]) => words.test(message));
  return { code: 'ssh_connect_failed', message: plain ? message.replace(...plain) : message };
}

const isSystemCode = (code: unknown): code is `E${string}` =>
  typeof code === 'string' && /^E(?!RR_)[A-Z]+$/.test(code);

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
  [
    /^Too many authentication failures.*$/,
    'SSH authentication failed: the server allows no further attempt.',
  ],
];
