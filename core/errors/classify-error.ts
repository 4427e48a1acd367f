import type { Failure, FailureName, FailurePlace } from '#contract/failure.ts';
import { i18n, type TextValues } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { causeChain, errorField, member, rawErrorMessage, reasonOf } from './error-fields.ts';

/**
 * What systems, servers, browsers and older parts of the engine say. New failures of our own have a name: see `FailureName`.
 * The first match counts, so the particular stands before the general.
 */
const keysByText: [RegExp, TextKey][] = [
  // Browsers call it this, and "permission denied" too.
  [/\bNotAllowedError\b/, 'errors:browserRefused'],
  [/process identity changed/i, 'tools:processes.errors.changed'],
  [/process not found/i, 'tools:processes.errors.notFound'],
  [/EADDRNOTAVAIL/, 'errors:connection.addressNotHere'],
  [/EADDRINUSE|address already in use/i, 'errors:connection.portInUse'],
  [/Restricted shell sessions only support/i, 'errors:ssh.restrictedShell'],
  [/This tool requires an SSH session/i, 'errors:ssh.sessionRequired'],
  [/SSH session changed/i, 'errors:connection.disconnected'],
  [
    /tmux.*(?:not found|not installed|unavailable)|(?:not found|not installed).*tmux/i,
    'errors:tools.tmuxUnavailable',
  ],
  [/the command takes too long/, 'errors:tools.tooSlow'],
  [/no shell answers/, 'errors:tools.noShell'],
  [/connection closed while a command ran/, 'errors:connection.cutOff'],
  [/secret_unreadable/, 'errors:secretUnreadable'],
  [/file is not a database|database disk image is malformed/, 'errors:libraryDamaged'],
  [/secret_lost/, 'errors:secretLost'],
  [/invalid sync passphrase/i, 'errors:sync.passwordIncorrect'],
  [
    /ssh_private_key_passphrase_invalid|incorrect passphrase|x509: decryption password incorrect|private key passphrase is invalid/i,
    'errors:ssh.passphraseIncorrect',
  ],
  [
    /ssh_private_key_passphrase_required|private key passphrase is required|ssh: this private key is passphrase protected/i,
    'errors:ssh.passphraseRequired',
  ],
  [
    /ssh: no key found|invalid (?:SSH )?private key|failed to parse private key|unsupported key type/i,
    'errors:ssh.privateKeyInvalid',
  ],
  [/ssh_username_required|SSH username is required/i, 'errors:ssh.usernameRequired'],
  [/ssh_password_required|SSH password is required/i, 'errors:ssh.passwordRequired'],
  [/ssh_keyboard_interactive_failed/i, 'errors:ssh.interactiveRetry'],
  [/ssh_keyboard_interactive_required/i, 'errors:ssh.interactiveRequired'],
  [
    /ssh_auth_failed|unable to authenticate|no supported methods remain|SSH authentication failed/i,
    'errors:ssh.authFailed',
  ],
  [/ssh_host_key_changed|SSH host key changed/i, 'errors:connection.hostKeyChanged'],
  [/ssh_host_key_unknown|SSH host key is unknown/i, 'errors:connection.hostKeyUnknown'],
  [/ACCESS_TOKEN_INVALID|invalid_grant|invalid_token|token (?:has )?expired/i, 'errors:account.expired'],
  [/changed since the user saw it/, 'errors:files.changed'],
  [/only partly removed/, 'errors:files.partlyRemoved'],
  [/another disk is mounted in it/, 'errors:files.diskMounted'],
  [/ENOSPC|EDQUOT|no space left|disk (?:is )?full/i, 'errors:files.storageFull'],
  [
    /ENOENT|no such file|file (?:does not exist|not found)|file_not_found|path not found/i,
    'errors:files.notFound',
  ],
  [/EEXIST|file exists|already exists/i, 'errors:files.alreadyExists'],
  [
    /EACCES|EPERM|permission_denied|permission denied|operation not permitted|access denied/i,
    'errors:files.permissionDenied',
  ],
  [/ENAMETOOLONG|file name too long/i, 'errors:files.nameTooLong'],
  [/read.only file system|EROFS/i, 'errors:files.readOnly'],
  [/ENOTEMPTY|directory not empty/i, 'errors:files.directoryNotEmpty'],
  [/EISDIR|is a directory|ENOTDIR|not a directory/i, 'errors:files.invalidType'],
  [/host key verification failed|host key mismatch/i, 'errors:connection.hostKeyChanged'],
  [/alert certificate required/, 'errors:connection.certificateWanted'],
  [/x509|certificate|SSLHandshake|CERT_|TLS handshake/i, 'errors:connection.certificate'],
  [/EPROTO|ERR_SSL_|SSL routines|HPE_|Expected HTTP\//, 'errors:connection.notSecure'],
  [/is not valid JSON/, 'errors:requestJsonInvalid'],
  [/ECONNREFUSED|connection refused/i, 'errors:connection.refused'],
  [
    /ENOTFOUND|EAI_AGAIN|no such host|name or service not known|nodename nor servname|cannot resolve|could not resolve/i,
    'errors:connection.hostNotFound',
  ],
  [/ETIMEDOUT|timed? ?out|timeout|NSURLErrorTimedOut/i, 'errors:connection.timeout'],
  [
    /ENETUNREACH|EHOSTUNREACH|ENETDOWN|EHOSTDOWN|\boffline\b|network is unreachable|no route to host|not connected to the internet|NSURLErrorNotConnectedToInternet/i,
    'errors:connection.offline',
  ],
  [
    /ECONNRESET|EPIPE|UND_ERR_SOCKET|UND_ERR_RES_CONTENT_LENGTH_MISMATCH|connection reset|broken pipe|connection (?:is )?closed|session (?:is |was )?(?:closed|not found|not connected)|unexpected EOF/i,
    'errors:connection.disconnected',
  ],
  [
    /network request failed|failed to fetch|network error|NSURLErrorCannotConnectToHost/i,
    'errors:connection.network',
  ],
  [/invalid ciphertext|base64 decode/i, 'errors:sync.decryptFailed'],
  [
    /native.*(?:unavailable|not available)|engine is unavailable|cannot find native module|NativeSSHUnavailableError/i,
    'errors:connection.unavailable',
  ],
];

const keysByStatus: Record<string, TextKey> = {
  401: 'errors:connection.unauthorized',
  403: 'errors:connection.forbidden',
  404: 'errors:connection.notFound',
  429: 'errors:connection.rateLimited',
};

export interface Reason {
  key: TextKey;
  values?: TextValues;
}

/** What kind of failure an error of the system, the engine or a remote service is; null when nothing tells. */
export const classifyError = (error: unknown): TextKey | null => findReason(error)?.key ?? null;

export function findReason(error: unknown): Reason | null {
  for (const cause of causeChain(error)) {
    const message = rawErrorMessage(cause);
    const named = reasonByName(cause);
    // A message may name a host or a file, so what names the reason itself goes first.
    const key = named
      ? keyOfStatus(member(cause, 'details'), '')
      : (keyOfFullDisk(message) ??
        keyOfText(reasonOf(cause)) ??
        keyOfText(`${errorField(cause, 'name')} ${message}`) ??
        keyOfStatus(cause, message));
    if (key) return { key };
    if (named) return named;
  }
  return null;
}

/** The text that a failure has by its own name, with what it tells of itself. */
export function reasonByName(error: unknown): Reason | null {
  const name = reasonOf(error) as FailureName;
  const key: TextKey = `errors:named.${name}`;
  if (!i18n.has(key)) return null;
  const { place, ...facts } = (member(error, 'details') ?? {}) as NonNullable<Failure['details']>;
  const where = place
    ? i18n.t(`errors:place.${place.kind}`, { name: place.name })
    : i18n.t(/^(hop|proxy)_/.test(name) ? 'errors:place.unnamedProxy' : 'errors:place.server');
  return { key, values: { ...(facts as TextValues), place: where } };
}

/** The record in which a failure can be put right, where it knows one. */
export const placeOfFailure = (error: unknown): FailurePlace | null =>
  causeChain(error)
    .map((cause) => member(member(cause, 'details'), 'place') as FailurePlace | undefined)
    .find(Boolean) ?? null;

/** Only the system itself says it like this. What is full on a server is told in our own words. */
const keyOfFullDisk = (message: string): TextKey | null =>
  /\b(?:ENOSPC|EDQUOT): |database or disk is full/.test(message.slice(0, mostRead))
    ? 'errors:files.storageFullHere'
    : null;

/** A service may have written any length of it, and searching takes long in a text without end. */
const mostRead = 2000;

const keyOfText = (text: string) =>
  keysByText.find(([pattern]) => pattern.test(text.slice(0, mostRead)))?.[1];

function keyOfStatus(error: unknown, text: string): TextKey | null {
  const status =
    errorField(error, 'status') ||
    errorField(error, 'statusCode') ||
    text
      .slice(0, mostRead)
      .match(/(?:HTTP|status(?: ?code)?|response(?: ?status)?) *[:=]? *(\d{3})\b/i)?.[1] ||
    '';
  if (/^5\d\d$/.test(status)) return 'errors:connection.serviceUnavailable';
  return keysByStatus[status] ?? null;
}
