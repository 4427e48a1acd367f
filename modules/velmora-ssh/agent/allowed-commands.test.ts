/*
 * Runs shell commands on the lab's SSH servers, with a scripted model giving the answers, and
 * checks what becomes of a command that outlasts its time limit, its connection, the model's
 * answer or the engine that started it. Each test starts a server and an agent, opens a chat on a
 * terminal, prompts, and then polls the chat's events and executions. Commands and tests see the
 * same home folder and processes, so a test can hold a command back until a file appears, and ask
 * pgrep whether it still lives. One lab serves the whole suite, which is why file names and sleep
 * numbers must not clash.
 */
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { type LabChat, runs, startLabAgent, uses } from '#lab/lab-agent.ts';
import type { Answer, ModelRequest } from '#lab/model-service.ts';

const patient = { interval: 200 };
/**
 * One second, so that a command which waits for anything is reported as timed out while it still
 * runs. The tests depend on that state.
 */
const settings = { commandTimeoutSecs: 1 };
/** Lasts longer than any test. The number tells it from those of others who test on this machine. */
const sleep = (number: number) => `sleep 999${number}.${process.pid}`;
/**
 * With -x the whole command line has to match, so a shell that merely has the sleep somewhere in
 * its text doesn't count. Status 0 means that at least one process was found.
 */
const isRunning = (command: string) => spawnSync('pgrep', ['-fx', command]).status === 0;
const isIdle = (chat: LabChat) => expect.poll(() => chat.events.at(-1)?.type, patient).toBe('idle');
/** The lab's servers share the folder for passing files with this machine. */
const folderOf = (chat: LabChat) => `/tmp/velmora-command-${chat.executions()[0]?.executionId}`;

describe.runIf(labWorksHere)('what the user has allowed', () => {
  let lab: Lab;
  beforeAll(async () => {
    lab = await openLab();
  });
  // The lab is unset when opening it failed, and closing must not add a second error to that one.
  afterAll(() => lab?.close());

  /** Waits for a command for as long as it runs, as models do. */
  async function startWith(...answers: Answer[]) {
    const agent = await startLabAgent(({ body }: ModelRequest) => {
      const last = JSON.stringify(body.messages?.at(-1));
      // The message is JSON within JSON, so a quote may have any number of backslashes before it.
      const [, commandId] = /still run.*commandId \\*"([\w-]+)/.exec(last) ?? [];
      // A wait takes nothing from the queue: the scripted answers go on only once the last message
      // no longer tells of a running command. With the queue empty, the model says "Done."
      return commandId ? uses('terminal_wait', { commandId }) : (answers.shift() ?? { text: 'Done.' });
    });
    onTestFinished(() => agent.close());
    return agent;
  }

  test.each(['sshd', 'dropbear'])('goes on to its end on %s', async (name) => {
    const port = await lab.start(`${name}.a`);
    const file = `rode-${name}-${randomUUID()}`;
    const mayEnd = `${lab.folder}/home/${file}-may-end`;
    const change = runs(
      `echo one | tee -a ${file}; until [ -e ${file}-may-end ]; do sleep 0.2; done; echo two | tee -a ${file}`,
    );
    // The first prompt uses up the command and "Done."; the second gets the same command again.
    const agent = await startWith(change, { text: 'Done.' }, change);
    const terminal = await agent.openTerminal(port, { screenId: name });
    const chat = await agent.start({ terminal }, { settings });
    await chat.prompt('With the time over, and the line cut');
    await expect.poll(() => chat.executions().at(-1)?.name, patient).toBe('terminal_wait');
    // The line is cut while the model waits, and the file that lets the command end is written
    // only after the new terminal is open. So the end has to be noticed over the second
    // connection.
    await agent.disconnect(terminal);
    const next = await agent.openTerminal(port, { screenId: name });
    writeFileSync(mayEnd, '');
    await isIdle(chat);
    // How often the wait times out depends on the machine's speed, so that pair of states may come
    // any number of times.
    expect(Object.values(chat.runs())[0]).toMatch(
      /^awaiting_approval running timed_out (running timed_out )*running succeeded( timed_out)+$/,
    );
    expect(chat.executions().at(-1)?.result?.output).toBe('one\ntwo\n');
    expect(await agent.engine.listAI()).toMatchObject([{ terminalSessionId: next }]);
    await expect.poll(() => existsSync(folderOf(chat)), patient).toBe(false);

    // Otherwise the second run would find the file and end at once, with nothing left to pick up
    // after the engine closes.
    rmSync(mayEnd);
    await chat.prompt('With this process ended');
    const written = () => readFileSync(`${lab.folder}/home/${file}`, 'utf8');
    // A third line proves that the second run has begun. Closing the engine earlier could catch it
    // before its start.
    await expect.poll(written, patient).toMatch(/^one\ntwo\none/);
    const { conversation } = await chat.state();
    await agent.engine.close();
    const later = await startWith();
    const again = await later.start({ terminal: await later.openTerminal(port) }, { settings, conversation });
    writeFileSync(mayEnd, '');
    await again.say('How did it go?');
    const ended = again.executions().filter(({ state }) => state === 'succeeded');
    expect(ended).toMatchObject([{ name: 'terminal_wait', result: { output: 'one\ntwo\n' } }]);
    // Four lines, not six: the later agent picked up the running command and didn't start it
    // again.
    expect(written()).toBe('one\ntwo\none\ntwo\n');
  });

  test('ends with "Stop", and never only seems to', async () => {
    const port = await lab.start('sshd.b');
    const perl = `${lab.folder}/home/as-root`;
    copyFileSync('/usr/bin/perl', perl);
    // The leading 4 is the setuid bit: the copy runs with the rights of its owner. Perl then
    // distrusts the inherited PATH, so the script sets its own before exec.
    chmodSync(perl, 0o4755);
    const agent = await startWith(
      // As apt and sudo start what they do
      runs(`${sleep(1)} & setsid -w timeout 999 ${sleep(2)}; true`),
      runs(`./as-root -e '$< = $>; $ENV{PATH} = "/bin"; exec qw(${sleep(3)})'`),
    );
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto' });
    // In the order of the answers above, as each prompt takes the next one.
    for (const [command, state] of [
      [sleep(2), 'cancelled'],
      [sleep(3), 'interrupted'],
    ] as const) {
      await chat.prompt('Go');
      // Stop must meet a running process; sent sooner, it could cancel the step before anything
      // had started.
      await expect.poll(() => isRunning(command), patient).toBe(true);
      await chat.send({ type: 'cancel' });
      await isIdle(chat);
      const run = chat.executions().at(-1);
      expect(run?.state).toBe(state);
      expect(isRunning(command)).toBe(state === 'interrupted');
      // So that it can still be ended later.
      expect(run?.result?.isRunning ?? false).toBe(state === 'interrupted');
    }
    // Started in the background by the first command, beside a child that setsid moved to another
    // session. Stop has to reach both.
    expect(isRunning(sleep(1))).toBe(false);
  });

  test('ends with "Stop", also while the model thinks', async () => {
    const port = await lab.start('sshd.d');
    // Stays unresolved, so the second request keeps the model thinking until the chat is
    // cancelled.
    const { promise: never } = Promise.withResolvers<Answer>();
    const answers = [runs(sleep(4))];
    const agent = await startLabAgent(() => answers.shift() ?? never);
    onTestFinished(() => agent.close());
    const chat = await agent.start(
      { terminal: await agent.openTerminal(port) },
      { policy: 'auto', settings },
    );
    await chat.prompt('Go');
    // The second request goes out once the command has timed out, so from here on it is the model
    // that is awaited.
    await expect.poll(() => agent.service.requests.length, patient).toBe(2);
    await chat.send({ type: 'cancel' });
    await expect.poll(() => chat.runs()[sleep(4)], patient).toBe('running timed_out cancelled');
    expect(isRunning(sleep(4))).toBe(false);
  });

  test('shows its end also after the answer', async () => {
    const port = await lab.start('sshd.d');
    // Three seconds against a limit of one: the model answers while the command still runs, and
    // the output and exit code 3 come afterwards.
    const answers = [runs('touch begun; sleep 3; echo one; exit 3')];
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'It will take a while.' });
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { settings });
    await chat.say('Begin it');
    const ended = { state: 'failed', result: { output: 'one\n', exitCode: 3, isRunning: false } };
    await expect.poll(() => chat.executions()[0], patient).toMatchObject(ended);
  });

  test('can be ended long after the answer, also when the question was changed', async () => {
    const port = await lab.start('sshd.d');
    const answers = [runs(`touch begun; echo one; ${sleep(5)}`)];
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'I follow it.' });
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { settings });
    const { id: conversationId, messages } = await chat.say('Follow it');
    // Taken before the question is changed, as the run is ended by this id from another chat
    // later.
    const { executionId = '' } = chat.executions()[0] ?? {};
    expect(chat.executions()[0]?.result).toMatchObject({ isRunning: true });
    const edit = { text: 'Follow it well', model: 'model-1', clientMessageId: 'edit' };
    const messageId = messages[0]?.id ?? '';
    await chat.send({ type: 'retry_from_message', conversationId, messageId, ...edit });
    await expect.poll(() => chat.events.at(-1)?.type, patient).toBe('idle');
    // The changed question starts a new answer, yet the model still has to hear of the command
    // begun under the old one.
    expect(agent.service.requests.at(-1)?.text).toContain('It still runs.');
    const { conversation } = await chat.state();

    const later = await agent.start({ terminal: await agent.openTerminal(port) }, { settings, conversation });
    await later.send({ type: 'end_run', executionId });
    expect(isRunning(sleep(5))).toBe(false);
    expect(later.executions()[0]).toMatchObject({
      state: 'cancelled',
      result: { output: 'one\n', isRunning: false },
    });
    // The first call has ended the run, so a second one is refused rather than passed over in
    // silence.
    await expect(later.send({ type: 'end_run', executionId })).rejects.toThrow('has ended');
  });

  test('takes little room on the server, however much it says, and can look for itself by name', async () => {
    const port = await lab.start('sshd.c');
    // These names are the same in every run. A "seen" left behind would let the command end before
    // its folder is measured, and an old "said" would start the measuring too early.
    for (const name of ['said', 'seen']) rmSync(`${lab.folder}/home/${name}`, { force: true });
    const agent = await startWith(
      // With a change in it nobody takes it for a look that says too much.
      runs(
        'touch new; pkill -f needle; echo begin; yes | head -c 40000000; echo end; touch said; until [ -e seen ]; do sleep 0.2; done',
      ),
    );
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { settings });
    await chat.prompt('Go');
    await expect.poll(() => chat.executions().at(-1)?.name, patient).toBe('terminal_wait');
    // "said" comes after all 40 MB of output, and the command then waits for "seen", so its folder
    // is full and still there. Getting this far also shows that pkill -f, which searches whole
    // command lines, didn't hit the shell that runs it.
    await expect.poll(() => existsSync(`${lab.folder}/home/said`), patient).toBe(true);
    const kept = readdirSync(folderOf(chat)).map((name) => statSync(`${folderOf(chat)}/${name}`).size);
    expect(kept.reduce((sum, size) => sum + size)).toBeLessThan(7_000_000);
    expect(statSync(folderOf(chat)).mode & 0o777).toBe(0o700);
    writeFileSync(`${lab.folder}/home/seen`, '');
    await isIdle(chat);
    // Both ends of the output are kept and the middle is replaced by a note. The s flag lets the
    // dots run across lines.
    expect(chat.executions().at(-1)?.result?.output).toMatch(/^begin\ny\n.*left out.*y\nend\n$/s);
  });
});
