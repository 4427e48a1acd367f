import type { TextKey } from '#core/localization/text-key.ts';
import { causeChain, errorField, rawErrorMessage, reasonOf } from './error-fields.ts';

/** The first match counts, so the particular stands before the general. */
const keysByText: [RegExp, TextKey][] = [
  // Browsers call it this, and "permission denied" too.
  [/\bNotAllowedError\b/, 'errors:browserRefused'],
  [/process identity changed/i, 'tools:processes.errors.changed'],
  [/process not found/i, 'tools:processes.errors.notFound'],
  [/EADDRINUSE|address already in use/i, 'errors:connection.portInUse'],
  [/Host credential (?:is missing|was not found)/i, 'errors:ssh.credentialMissing'],
  [/Circular SSH jump host reference/i, 'errors:ssh.jumpHostCycle'],
  [/SSH jump host was not found/i, 'errors:ssh.jumpHostMissing'],
  [/SSH jump host must use SSH/i, 'errors:ssh.jumpHostProtocol'],
  [/Restricted shell sessions only support/i, 'errors:ssh.restrictedShell'],
  [/This tool requires an SSH session/i, 'errors:ssh.sessionRequired'],
  [/SSH session changed/i, 'errors:connection.disconnected'],
  [/Host was not found\./i, 'errors:ssh.hostMissing'],
  [
    /tmux.*(?:not found|not installed|unavailable)|(?:not found|not installed).*tmux/i,
    'errors:tools.tmuxUnavailable',
  ],
  [/the command takes too long/, 'errors:tools.tooSlow'],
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
  [/ssh_key_required/i, 'errors:ssh.keyRequired'],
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
  [/ENOSPC|no space left|disk (?:is )?full/i, 'errors:files.storageFull'],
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
  [/password of the client certificate/i, 'errors:connection.clientCertificatePassword'],
  [/client certificate is encrypted/i, 'errors:connection.clientCertificateOutdated'],
  [/client certificate is no readable/i, 'errors:connection.clientCertificateUnreadable'],
  [/x509|certificate|SSLHandshake|CERT_|TLS handshake/i, 'errors:connection.certificate'],
  [/EPROTO/, 'errors:connection.notSecure'],
  [/ECONNREFUSED|connection refused/i, 'errors:connection.refused'],
  [
    /ENOTFOUND|EAI_AGAIN|no such host|name or service not known|nodename nor servname|cannot resolve|could not resolve/i,
    'errors:connection.hostNotFound',
  ],
  [/ETIMEDOUT|timed? ?out|timeout|NSURLErrorTimedOut/i, 'errors:connection.timeout'],
  [
    /ENETUNREACH|EHOSTUNREACH|\boffline\b|network is unreachable|no route to host|not connected to the internet|NSURLErrorNotConnectedToInternet/i,
    'errors:connection.offline',
  ],
  [
    /ECONNRESET|EPIPE|connection reset|broken pipe|connection (?:is )?closed|session (?:is |was )?(?:closed|not found|not connected)|unexpected EOF/i,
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

/** What kind of failure an error of the system, the engine or a remote service is; null when nothing tells. */
export function classifyError(error: unknown): TextKey | null {
  for (const cause of causeChain(error)) {
    const message = rawErrorMessage(cause);
    // A message may name a host or a file, so what names the reason itself goes first.
    const key =
      keyOfText(reasonOf(cause)) ??
      keyOfText(`${errorField(cause, 'name')} ${message}`) ??
      keyOfStatus(cause, message);
    if (key) return key;
  }
  return null;
}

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
