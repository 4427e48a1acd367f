import type { AnyAuthMethod, AuthenticationType, Prompt } from 'ssh2';
import { createFailure, namedFailure } from '#contract/failure.ts';
import type { SSHServer } from '#contract/ssh/connection.ts';
import type { LoginErrorCode } from '#contract/ssh/login-errors.ts';
import type { AskingServer } from '#contract/ssh/session.ts';
import { withoutSequences as plain } from '#modules/velmora-ssh/without-sequences.ts';
import { type AnswerSource, answerQuestions, storedPassword } from './answer-questions.ts';
import type { Attempt } from './attempt.ts';
import { loginFailure, plainFailure, refusedKey } from './connect-failure.ts';
import type { Deadline } from './deadline.ts';
import type { KeyFailure, KeyProblem } from './key-failure.ts';
import { unlockPrivateKey } from './unlock-private-key.ts';

export const askingServer = ({ hostId, username, host, port, name }: SSHServer): AskingServer => ({
  hostId,
  username,
  host,
  port,
  ...(name && { name }),
});

/**
 * Chooses the next way to log in each time the server asks for one: "none", which also tells what the server
 * accepts, then the key, then questions, then the password. Questions come before the password as in OpenSSH: a
 * server that wants a one-time password, too, would count the bare password as a failed login.
 */
export function createLogin(
  server: SSHServer,
  attempt: Attempt,
  deadline: Deadline,
  fail: (error: unknown) => void,
) {
  const { username } = server;
  const key = server.authMethod === 'privateKey' && server.privateKey ? unlock(server.privateKey) : null;
  key?.catch(() => {}); // heard when its turn comes
  const tried = new Set<AuthenticationType>();
  const answeredBy = new Set<AnswerSource>();
  /** The user may answer three times; what is stored is sent once. */
  let dialogues = 0;
  /** Until he is asked again. */
  let hasRefusedUser = false;
  /** The server has refused it, and goes on with questions. */
  const hasRefusedKey = () => tried.has('publickey');
  /** What he answered last. A server that asks the same once more in one dialogue has refused it. */
  let answered: string | null = null;
  let steps = 0;
  let isAsked = false;

  async function unlock(privateKey: string): Promise<string> {
    try {
      return await unlockPrivateKey(privateKey, server.passphrase);
    } catch (error) {
      const code = passphraseCodes[(error as KeyFailure).problem];
      throw code ? loginFailure(server, code) : error;
    }
  }

  async function answer(name: string, instruction: string, prompts: Prompt[]): Promise<string[]> {
    const words = [name, instruction, ...prompts.map(({ prompt }) => prompt)].join('\n');
    // One that doesn't wait for the answer could ask for ever.
    if (isAsked || prompts.length > mostQuestions || words.length > longestDialogue) {
      throw createFailure('The server asks more than anybody could answer.', { code: 'server_misbehaves' });
    }
    // Colours are for terminals.
    const request = {
      name: plain(name),
      instruction: plain(instruction),
      server: askingServer(server),
      questions: prompts.map(({ prompt }) => plain(prompt)),
      echos: prompts.map(({ echo }) => echo === true),
      afterRefusal: hasRefusedUser || words === answered,
      ...(hasRefusedKey() && { refusedKey: refusedKey(server) }),
    };
    isAsked = true;
    const { answers, sources } = await answerQuestions(request, server, answeredBy, attempt, deadline);
    isAsked = false;
    for (const source of sources) answeredBy.add(source);
    if (sources.has('user')) {
      hasRefusedUser = false;
      answered = words;
    }
    return answers;
  }

  function refused(): Error {
    if (answeredBy.has('user') || answeredBy.has('code')) {
      return loginFailure(server, 'ssh_keyboard_interactive_failed');
    }
    return loginFailure(server, hasRefusedKey() ? 'ssh_key_refused' : 'ssh_auth_failed');
  }

  return async function next(accepted: AuthenticationType[] | null, partly: boolean): Promise<AnyAuthMethod> {
    if (!accepted) {
      if (!username) throw loginFailure(server, 'ssh_username_required');
      return { type: 'none', username };
    }
    attempt.log(`${partly ? 'one step done, ' : ''}the server accepts: ${accepted.join(', ')}`);
    if (partly) {
      if (++steps > mostSteps) throw refused();
      tried.clear();
      answeredBy.clear();
      answered = null;
      dialogues = 0;
    }
    // Asking for a password would never end.
    if (server.authMethod === 'password' && accepted.includes('publickey') && !accepted.some(takesAnswers)) {
      throw namedFailure('ssh_key_required');
    }
    const open = (type: AuthenticationType) => accepted.includes(type) && !tried.has(type);

    if (server.authMethod === 'privateKey' && open('publickey')) {
      if (!key) throw plainFailure('invalid private key: none is stored for this login');
      tried.add('publickey');
      return { type: 'publickey', username, key: await key };
    }
    if (server.authMethod === 'password' && storedPassword(server) === null && open('password')) {
      throw loginFailure(server, 'ssh_password_required');
    }
    // Without a user, questions would only hide that the key was refused.
    if (hasRefusedKey() && !attempt.ask) throw refused();
    const mayAnswerAgain = !dialogues || (answeredBy.has('user') && dialogues < 3);
    if (accepted.includes('keyboard-interactive') && mayAnswerAgain) {
      hasRefusedUser = answeredBy.has('user');
      // Where the user has answered too, the mistake was more likely his. The third time he sees every question.
      if (dialogues++ === 1) answeredBy.delete('password');
      const prompt = (name: string, instruction: string, _: string, prompts: Prompt[], finish: Finish) => {
        answer(name, instruction, prompts).then(finish, fail);
      };
      return { type: 'keyboard-interactive', username, prompt };
    }
    if (!answeredBy.size && open('password')) {
      tried.add('password');
      return { type: 'password', username, password: storedPassword(server) ?? (await askPassword()) };
    }
    throw refused();
  };

  /** A server that wants a password after the key: the configuration has room for one of them only. */
  async function askPassword(): Promise<string> {
    const question = `Password for ${username}@${server.host}:`;
    const [password = ''] = await answer('', '', [{ prompt: question, echo: false }]);
    return password;
  }
}

const takesAnswers = (type: AuthenticationType) => type === 'password' || type === 'keyboard-interactive';

/** A key, a password and a code are three. */
const mostSteps = 10;
const mostQuestions = 20;
const longestDialogue = 65_536;

type Finish = (answers: string[]) => void;

const passphraseCodes: Partial<Record<KeyProblem, LoginErrorCode>> = {
  keyPassphraseRequired: 'ssh_private_key_passphrase_required',
  keyPassphraseWrong: 'ssh_private_key_passphrase_invalid',
};
