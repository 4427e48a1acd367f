/*
 * Turns a login that stopped into the prompt that the user sees. A refused login is looked up by
 * its error code in `questions`, with the empty and the saved password as special cases; a
 * challenge from the server is passed on with its own questions. Both give the prompt a new id and
 * name the server it is for, so neither keeps any state.
 */
import type { FailurePlace } from '#contract/failure.ts';
import type { LoginErrorCode } from '#contract/ssh/login-errors.ts';
import type { ServerQuestion } from '#contract/ssh/session.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import type { AuthenticationPrompt } from './managed-session.ts';
import type { LoginServer } from './session-login.ts';

/** What to ask the user after the server refused the login; null when no answer would help. */
export function promptForRefusedLogin(
  code: LoginErrorCode,
  server: LoginServer,
  isSaved: boolean,
): AuthenticationPrompt | null {
  // Another method was refused, such as a key, and a new password wouldn't change that.
  if (code === 'ssh_auth_failed' && server.authMethod !== 'password') return null;
  // The empty password of a host without one is nobody's mistake.
  const hadPassword = code !== 'ssh_auth_failed' || server.password !== '';
  // With password '' a failed login asks as `ssh_password_required` does, with `retry` false and
  // no word of a failure. Codes without an entry give null.
  const question = questions[hadPassword ? code : 'ssh_password_required'];
  if (!question) return null;
  const { hostId, host, port, username, name = host, credential } = server;
  // A refused password that was saved is reported as a refusal, which names where it is kept: the
  // shared credential if there is one, else the host. `retry` is then false, so that the prompt
  // doesn't tell of the failure twice.
  const isRefused = code === 'ssh_auth_failed' && hadPassword && isSaved;
  const place: FailurePlace = credential
    ? { kind: 'password', ...credential }
    : { kind: 'host', id: hostId, name };
  return {
    id: createVelmoraId(),
    type: question.type,
    authenticationTarget: { hostId, host, port, name },
    username,
    message: question.text,
    retry: question.retry && !isRefused,
    refusal: isRefused ? { code: 'saved_password_refused', details: { place, server: name } } : null,
  };
}

export function promptForChallenge(
  { challengeId, payload }: ServerQuestion,
  retry: boolean,
): AuthenticationPrompt {
  // These `questions` are the server's own and hide the table below.
  const { name, instruction, questions, echos, server } = payload;
  const { username, ...authenticationTarget } = server;
  return {
    id: createVelmoraId(),
    type: 'keyboard-interactive',
    authenticationTarget,
    username,
    challengeId,
    challenge: { name, instruction, questions, echos },
    refusal: payload.refusedKey ? { code: 'ssh_key_refused', details: payload.refusedKey } : null,
    message: retry ? 'errors:ssh.interactiveRetry' : 'errors:ssh.interactiveRequired',
    retry,
  };
}

const questions: Partial<
  Record<
    LoginErrorCode,
    { type: 'username' | 'password' | 'private-key-passphrase'; text: TextKey; retry: boolean }
  >
> = {
  ssh_username_required: { type: 'username', text: 'errors:ssh.usernameRequired', retry: false },
  ssh_password_required: { type: 'password', text: 'errors:ssh.passwordRequired', retry: false },
  ssh_auth_failed: { type: 'password', text: 'errors:ssh.authFailed', retry: true },
  ssh_private_key_passphrase_required: {
    type: 'private-key-passphrase',
    text: 'errors:ssh.passphraseRequired',
    retry: false,
  },
  ssh_private_key_passphrase_invalid: {
    type: 'private-key-passphrase',
    text: 'errors:ssh.passphraseIncorrect',
    retry: true,
  },
};
