import type { AIGlobalHost, HostLogin } from '#contract/ssh/agent.ts';
import type { HostKeyErrorCode, LoginErrorCode } from '#contract/ssh/login-errors.ts';
import { ToolFailure } from '#modules/velmora-ssh/agent/tools/tool.ts';
import { openThroughBastion } from '#modules/velmora-ssh/bastion/bastion-session.ts';
import type { Attempt } from '#modules/velmora-ssh/connection/attempt.ts';
import { connectError } from '#modules/velmora-ssh/connection/connect-failure.ts';
import { openConnection } from '#modules/velmora-ssh/connection/connection.ts';
import { createServerFiles } from '#modules/velmora-ssh/sftp/server-files.ts';
import type { HostAccess } from './agent-host.ts';

/** No user is there to notice that a server has gone silent. */
const watched = { sshKeepAlive: true };

/** Until the user has done something about it. */
export class LoginRefused extends ToolFailure {}

/** The server has shown a key that nobody has seen yet. Once he is asked for it again, the user may decide otherwise. */
export class HostKeyUnknown extends ToolFailure {}

/**
 * Rejects with a text for the user when there is no way in. After a key that is unknown the user decides about it first,
 * unless the signal aborts; where he doesn't trust it, the login is the same as before.
 */
export type FindLogin = (
  host: AIGlobalHost,
  signal: AbortSignal,
  isKeyUnknown?: boolean,
) => Promise<HostLogin>;

/** Logs in without a user: a key that isn't known yet, or a question that nothing stored answers, is a failure. */
export async function connectHost(
  { connection: config, environment }: HostLogin,
  signal: AbortSignal,
): Promise<HostAccess> {
  if (config.protocol === 'telnet') throw new ToolFailure('There are no tools for Telnet hosts.');
  const attempt: Attempt = { signal, log() {}, ask: null, showBanner() {} };
  const plain = 'zorvaneBaseUrl' in config ? null : config;
  try {
    const connection =
      'zorvaneBaseUrl' in config
        ? await openThroughBastion(config, attempt, (server, way) =>
            openConnection([{ ...server, ...watched }], way),
          )
        : await openConnection([...(config.jumpHosts ?? []), { ...config, ...watched }], attempt);
    connection.keepAlive(() => {});
    const encoding = plain?.encoding ?? 'utf-8';
    return {
      connection,
      files: createServerFiles(connection, encoding),
      encoding,
      backspaceMode: plain?.backspaceMode ?? 'default',
      environment,
    };
  } catch (error) {
    signal.throwIfAborted();
    const { code, message, details } = connectError(error);
    const needsUser = userWords[code as keyof typeof userWords];
    const told = details && 'message' in details ? details.message : undefined;
    const reason = [message, needsUser ?? told].filter(Boolean).join(' ');
    if (code === 'ssh_host_key_unknown') throw new HostKeyUnknown(reason);
    throw needsUser ? new LoginRefused(reason) : new ToolFailure(reason);
  }
}

const correct = 'Ask the user to correct the login of this host.';
const untrusted = 'The user has not trusted it. Ask him before you try again.';
/** What is typed into a terminal's login stays with that terminal. */
const unsaved =
  'Ask the user to save the login with this host, or to open its terminal and go on with the assistant there.';

const userWords: Partial<Record<LoginErrorCode | HostKeyErrorCode, string>> = {
  ssh_host_key_unknown: untrusted,
  ssh_host_key_changed: 'Somebody may be posing as this host. Ask the user to look into it in the terminal.',
  ssh_auth_failed: correct,
  ssh_key_refused: correct,
  ssh_keyboard_interactive_failed: correct,
  ssh_username_required: unsaved,
  ssh_password_required: unsaved,
  ssh_private_key_passphrase_required: unsaved,
  ssh_keyboard_interactive_required: unsaved,
};
