/*
 * Builds the answers to one round of questions in the order they were asked. Each gets the stored
 * password, a one-time code or null; what stays null goes to the user in one request, and his
 * answers are put back into the gaps. `used` names the sources spent before this round, `sources`
 * those spent in it.
 */
import type { SSHServer } from '#contract/ssh/connection.ts';
import { asksForOwnPassword, codeWords } from '#contract/ssh/question-words.ts';
import type { ServerQuestions } from '#contract/ssh/session.ts';
import type { Attempt } from './attempt.ts';
import { loginFailure } from './connect-failure.ts';
import type { Deadline } from './deadline.ts';
import { unusedCode } from './one-time-password.ts';

export type AnswerSource = 'password' | 'code' | 'user';

/** Answers a server's questions with the stored password and the one-time password; the user gets the others. */
export async function answerQuestions(
  request: ServerQuestions,
  server: SSHServer,
  used: ReadonlySet<AnswerSource>,
  attempt: Attempt,
  deadline: Deadline,
): Promise<{ answers: string[]; sources: Set<AnswerSource> }> {
  const { questions, echos } = request;
  const sources = new Set<AnswerSource>();
  // The server's own sign replaces the usual words: " Token: " finds "Enter token:". A blank one
  // counts as none.
  const asksForCode = (question: string) => {
    const sign = server.otpPrompt?.trim().toLowerCase();
    return sign ? question.toLowerCase().includes(sign) : codeWords.test(question);
  };
  // Each is sent once: a server that asks again has refused it. Then the user sees every question.
  const free = (source: AnswerSource) => !used.has(source) && !sources.has(source);

  const answerTo = async (question: string, isShown = false) => {
    if (asksForCode(question)) {
      if (!server.otpEnabled) return null;
      // A code was already sent in an earlier round, so the login ends here instead of spending
      // another.
      if (used.has('code'))
        throw loginFailure(server, 'ssh_keyboard_interactive_failed', { questions, echos });
      const code = free('code') && (await deadline.pauseDuring(unusedCode(server, attempt)));
      if (!code) return null;
      sources.add('code');
      return code;
    }
    const password = storedPassword(server);
    // Compared with null because an empty password can be meant. A question whose answer is shown
    // while typing doesn't get the password.
    if (password === null || isShown || !asksForOwnPassword(question) || !free('password')) return null;
    sources.add('password');
    return password;
  };
  const known: (string | null)[] = [];
  // One after another: at once, two questions for a code would both find it free before either had
  // noted its use.
  for (const [index, question] of questions.entries()) known.push(await answerTo(question, echos[index]));

  const missing = known.flatMap((answer, index) => (answer === null ? [index] : []));
  if (!missing.length) return { answers: known as string[], sources };

  const rest = {
    questions: missing.map((index) => questions[index] as string),
    echos: missing.map((index) => echos[index] as boolean),
  };
  // Where one-time passwords are set up, the user isn't asked even if he is there. The failure
  // carries only the unanswered questions.
  if (server.otpEnabled || !attempt.ask)
    throw loginFailure(server, 'ssh_keyboard_interactive_required', rest);
  const given = await deadline.pauseDuring(attempt.ask({ ...request, ...rest }, attempt.signal));
  sources.add('user');
  // `given` counts only the missing ones: with `known` as [password, null, null] and one answer
  // given, it lands at index 1, and index 2 becomes "".
  for (const [place, index] of missing.entries()) known[index] = given[place] ?? '';
  return { answers: known as string[], sources };
}

/** Null when none is stored. An empty one counts only where the user has said so. */
export function storedPassword(server: SSHServer): string | null {
  const isEmptyMeant = server.authMethod === 'password' && server.passwordAuth;
  return server.password || (isEmptyMeant ? '' : null);
}
