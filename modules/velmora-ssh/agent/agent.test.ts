/*
 * Tests the assistant against real SSH servers in a lab, with a scripted model service in place of
 * a real one. A script is either a list, whose answers are given in turn, or a function that
 * chooses the answer by the text of the request. Each test opens a terminal, starts a chat on it,
 * sends prompts and then compares the runs, the events and the requests that the service received.
 * The lab and its first server are shared by the tests, so whoever changes a start-up file has to
 * put it back.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { chown, readFile, writeFile } from 'node:fs/promises';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { watchTurns } from '#lab/fuzz/longest-turn.ts';
import { insideOf } from '#lab/inside-lab.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { type LabChat, runs, startLabAgent, uses } from '#lab/lab-agent.ts';
import type { Answer, Script } from '#lab/model-service.ts';

describe.runIf(labWorksHere)('the assistant beside a terminal', () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(() => lab?.close());

  // Writes into the lab's home from outside. A new file would belong to the user who runs the
  // tests, so it is given its owner afterwards, which takes the rights of root.
  const putFile = async (name: string, content: string) => {
    await writeFile(`${lab.folder}/home/${name}`, content);
    await chown(`${lab.folder}/home/${name}`, 4242, 4242);
  };
  const startWith = async (script: Script) => {
    const agent = await startLabAgent(script);
    onTestFinished(() => agent.close());
    return agent;
  };

  test('works with every tool', async () => {
    await putFile('notes.txt', 'one\ntwo\nthree\n');
    const agent = await startWith([
      runs('uname', 'echo oops >&2; exit 3'),
      uses('file_read', { path: '~/notes.txt' }),
      uses('file_edit', { path: 'notes.txt', oldText: 'two', newText: '2' }),
      uses('file_write', { path: '~/new.txt', content: 'fresh' }),
      uses('update_tasks', { tasks: [{ content: 'Look', status: 'completed', outcome: 'succeeded' }] }),
      uses('ask_user_question', { question: 'Go on?', options: ['Yes', 'No'] }),
      uses('shell_io', { action: 'open' }),
      uses('shell_io', { action: 'write', input: 'echo $((6*7))\n' }),
      uses('nonsense', {}),
      { text: 'All done.' },
    ]);
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    const conversation = await chat.say('Please tidy up notes.txt');
    // Each value lists the states that a run went through. The tool nobody knows fails without
    // ever running, and the turn still goes on to its last answer.
    expect(chat.runs()).toMatchObject({
      uname: 'running succeeded',
      'echo oops >&2; exit 3': 'running failed',
      ask_user_question: 'awaiting_answer succeeded',
      update_tasks: 'running succeeded',
      unknown: 'failed',
      'echo $((6*7))\n': 'awaiting_approval running succeeded',
    });
    // The first answer holds two commands, so the numbers are one ahead of the script: file_read
    // is 2, the question is 6, opening the shell is 7 and writing to it is 8.
    const results = chat.executions().map(({ result }) => result?.output);
    expect(results[0]).toBe('Linux\n');
    expect(results[1]).toBe('oops\n');
    expect(results[2]).toBe('one\ntwo\nthree\n');
    expect(results[6]).toBe('{"answer":"Yes"}');
    // The typed line contains 6*7 but not 42, so the echo of the input alone would not pass.
    expect(results[8]).toContain('42');
    expect(await readFile(`${lab.folder}/home/notes.txt`, 'utf8')).toBe('one\n2\nthree\n');
    expect(await readFile(`${lab.folder}/home/new.txt`, 'utf8')).toBe('fresh');
    // The script named no host; the session has filled it in.
    expect(chat.executions()[0]?.arguments).toMatchObject({ hostId: 'host-1', hostName: 'web-1' });
    expect(conversation.messages.at(-1)).toMatchObject({ role: 'assistant', content: 'All done.' });
    expect(chat.events.slice(-3).map(({ type }) => type)).toEqual(['usage', 'done', 'idle']);
  });

  test('lets sudo ask for no password, as each one that nobody types counts as a failed login', async () => {
    // A sudo that does nothing but print its arguments, so that the output shows how it was
    // called.
    const sudo = `mount -t tmpfs x /opt && mkdir /opt/bin && printf '#!/bin/sh\necho "$*"\n' >/opt/bin/sudo`;
    // With -m the commands run in the mount namespace of the lab's server, where the new /opt has
    // to be seen.
    const inside = ['-t', insideOf(lab, 'sshd'), '-m', 'sh', '-c', `${sudo} && chmod 755 /opt/bin/sudo`];
    execFileSync('nsenter', inside);
    const agent = await startWith([runs('sudo df', 'echo x | sudo -S id')]);
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    await chat.say('Go');
    // The second one has been given its password.
    expect(chat.executions().map(({ result }) => result?.output)).toEqual(['-n df\n', '-S id\n']);
  });

  test('takes no file for empty whose text is still on its way', async () => {
    const agent = await startWith([uses('file_read', { path: '/etc/hostname' })]);
    const terminal = await agent.openTerminal(port);
    const startUp = await readFile(`${lab.folder}/home/.bashrc`, 'utf8');
    // Changed after the terminal was opened, so that only later shells are held up. They sleep for
    // 6 seconds while a command may take 1, so the limit passes before any text arrives.
    await putFile('.bashrc', `sleep 6\n${startUp}`);
    onTestFinished(() => putFile('.bashrc', startUp));
    const chat = await agent.start({ terminal }, { settings: { commandTimeoutSecs: 1 } });
    await chat.say('What is its name?');
    expect(chat.executions()).toMatchObject([
      { state: 'failed', result: { output: expect.stringContaining('not read within 1 second') } },
    ]);
  });

  test('changes no file that is, or would be, so long that it holds up others', async () => {
    // 5,500 matches, each replaced by 20,000 line breaks, would turn 27,500 characters into about
    // 110 million.
    await putFile('ports.txt', 'port\n'.repeat(5500));
    // Seven million characters. The new content for this file is short, so it is the old one that
    // has to be refused.
    await putFile('long.txt', 'pass=>['.repeat(1_000_000));
    // The text to find is a b and 49,999 times a, which does not occur here. A search that
    // compares from the end would match 49,999 letters at each of 200,001 places before it met the
    // b: ten billion steps.
    await putFile('same.txt', 'a'.repeat(250_000));
    const agent = await startWith([
      uses('file_edit', {
        path: 'ports.txt',
        oldText: 'port',
        newText: '\n'.repeat(20_000),
        everywhere: true,
      }),
      uses('file_write', { path: 'long.txt', content: 'short' }),
      uses('file_edit', { path: 'same.txt', oldText: `b${'a'.repeat(49_999)}`, newText: '' }),
      { text: 'Too long.' },
    ]);
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    // Started only now, so that writing the files and opening the terminal are not measured.
    const longestTurn = watchTurns();
    await chat.say('Change them');
    expect(longestTurn()).toBeLessThan(500);
    expect(chat.executions().map(({ result }) => result?.output)).toEqual(
      Array(3).fill(expect.stringMatching(/too (long|large)/)),
    );
  });

  test('leaves channels of the terminal free, however many chats come and go', async () => {
    await putFile('notes.txt', 'one');
    // A request that contains tool_call_id already carries the result of the read, so it gets the
    // closing answer. This way one script serves all ten chats.
    const agent = await startWith(({ text }) =>
      text.includes('tool_call_id') ? { text: 'Done.' } : uses('file_read', { path: 'notes.txt' }),
    );
    const terminal = await agent.openTerminal(port);
    // The chats share one connection. A channel that outlived its chat would add to those of the
    // next ones, until the server refused to open another.
    for (let count = 0; count < 10; count++) {
      const chat = await agent.start({ terminal });
      await chat.say('Read it');
      expect(chat.executions()[0]?.result?.output).toBe('one');
      await agent.engine.closeAI(chat.id);
    }
  });

  test('needs but one channel beside the terminal', async () => {
    const looks = runs('cat /etc/resolv.conf', 'cat /etc/hosts', 'uptime', 'cat /etc/group');
    const agent = await startWith(({ text }) => (text.includes('tool_call_id') ? { text: 'Done.' } : looks));
    // The terminal's own shell takes one of the two sessions. The four commands come in one answer
    // and have to make do with the other.
    const narrow = await lab.start('sshd.narrow', { env: { LAB_SSHD: 'MaxSessions=2' } });
    const chat = await agent.start({ terminal: await agent.openTerminal(narrow) });
    await chat.say('Look');
    expect(chat.executions().map(({ state }) => state)).toEqual(Array(4).fill('succeeded'));
  });

  test('pays once for a call that its output tokens have no room for', async () => {
    const long = uses('file_write', { path: 'long.sh', content: 'echo' });
    // Changes the stop reason in the event's JSON text. An event without that text comes out as it
    // went in.
    const cut = (event: object) =>
      JSON.parse(JSON.stringify(event).replace('"stop_reason":"tool_use"', '"stop_reason":"max_tokens"'));
    // The service gives the same answer however often it is asked, so a second try would be cut
    // short as well and would show up as a second request.
    const agent = await startWith(() => ({ ...long, text: 'I write it.', alter: cut }));
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { apiType: 'anthropic' });
    await chat.say('Write a long script');
    expect(agent.service.requests).toHaveLength(1);
    expect(chat.events).toContainEqual({ type: 'error', message: expect.stringContaining('4096') });
    // The call may be incomplete, so it is not run and leaves no execution behind.
    expect(chat.executions()).toEqual([]);
  });

  const protocols = ['openai_responses', 'openai', 'anthropic'] as const;
  test.each(protocols)(
    'keeps a long piece of work together over %s',
    { timeout: 300_000 },
    async (apiType) => {
      // One answer for each request, in this order. The answer that breaks off and the 503 after
      // it are the two failures that have to be tried again.
      const steps: Answer[] = [
        runs('uname', 'echo parallel', 'whoami'),
        runs('rm -rf /srv/never'),
        uses('ask_user_question', { question: 'Which one?' }),
        runs('sleep 30'),
        {
          reasoning: 'Hm.',
          text: 'I go on looking at the host, and tell you all that I find there.',
          delayMs: 2,
          breaks: { after: 8, how: 'cut' },
        },
        { status: 503 },
        ...Array.from({ length: 14 }, (_, index) => runs(`echo step ${index}`)),
        { reasoning: 'Enough.', text: 'Done.' },
      ];
      // Requests for a summary are known by their wording and use up no step. When the steps have
      // run out, the last answer serves any further request.
      const agent = await startWith(({ text }) => {
        if (text.includes('You keep the memory')) return { text: 'The user wanted a look at the host.' };
        return steps.shift() ?? { reasoning: 'Hm.', text: 'Here I am again.' };
      });
      const terminal = await agent.openTerminal(port);
      // Short enough for the sleep of 30 seconds to run into it.
      const settings = { commandTimeoutSecs: 4 };
      const chat = await agent.start({ terminal }, { apiType, settings });
      chat.decide = ({ arguments: given }) =>
        JSON.stringify(given).includes('rm -rf') ? 'reject' : 'approve';
      const { usage } = await chat.say('Have a look at the host');
      // Every request begins like the one before, so that the service remembers most of it.
      expect(usage?.cache?.readTokens).toBeGreaterThan(0.7 * (usage?.cache?.inputTokens ?? 0));
      const states = chat.executions().map(({ state }) => state);
      // Three commands from the first answer, the rejected rm, the answered question, and the
      // sleep that ran out of time.
      expect(states.slice(0, 6)).toEqual([
        ...Array(3).fill('succeeded'),
        'rejected',
        'succeeded',
        'timed_out',
      ]);
      expect(states.slice(6)).toEqual(Array(14).fill('succeeded'));
      expect(chat.events.filter(({ type }) => type === 'retrying')).toHaveLength(2);
      expect(chat.events.filter(({ type }) => type === 'error')).toEqual([]);

      // The steps are used up by now, so these are the next two answers. The second would be
      // fetched only if the turn went on after the cancel.
      steps.push(runs('echo before', 'sleep 20'), runs('echo never'));
      await chat.prompt('And now for long');
      await chat.seen(
        (event) =>
          event.type === 'tool_execution' &&
          event.execution.state === 'running' &&
          JSON.stringify(event).includes('sleep 20'),
      );
      await chat.send({ type: 'cancel' });
      // The command is taken before the turn has ended, so the end has to be waited for.
      await expect.poll(() => chat.events.at(-1)?.type).toBe('idle');
      expect(chat.executions().at(-1)?.state).toBe('cancelled');
      // The answer that was not fetched must not be given to the next prompt.
      steps.length = 0;
      await chat.say('Go on');

      await chat.send({ type: 'compact', executionId: 'compact:1' });
      // Sending resolves while the compacting still goes on, hence the poll.
      await expect
        .poll(() => chat.executions().at(-1))
        .toMatchObject({ name: 'conversation_compact', state: 'succeeded' });
      // The number of requests so far is the index of the next one, the first after the
      // compacting.
      const before = agent.service.requests.length;
      const conversation = await chat.say('What did I want?');
      expect(agent.service.requests[before]?.text).toContain('The user wanted a look');
      expect(agent.service.requests[before]?.text).not.toContain('echo step 3');
      // Compacting shortens what is sent, not what is kept. The first prompt left 20 runs, the
      // cancelled one 2, and the compacting is itself the last.
      expect(conversation.messages.filter(({ role }) => role === 'tool').length).toBe(23);
      // What the service gets back is kept no longer than it is sent.
      expect(conversation.messages.filter((message) => 'modelAnswer' in message)).toHaveLength(1);

      // Opened again, with another service and then with its own, which reads its own reasoning.
      delete conversation.compaction;
      // The conversation was made over one of the three, so the round covers both a change of
      // service and a return to the same.
      for (const next of protocols) {
        const again = await agent.start({ terminal }, { apiType: next, conversation });
        const { messages } = await again.say('And once more');
        expect(messages.at(-1)?.content).toBe('Here I am again.');
        expect(again.events.filter(({ type }) => type === 'error' || type === 'retrying')).toEqual([]);
      }
    },
  );

  const patient = { interval: 200 };
  /** Processes of the lab run on this machine. */
  const isRunning = (command: string) => spawnSync('pgrep', ['-fx', command]).status === 0;

  // The number tells them from those of other tests.
  test.each([
    ['sshd', `top -b -n ${process.pid}`],
    ['dropbear', `vmstat 9 ${process.pid}`],
  ])('leaves no look running on a server with %s', async (name, look) => {
    const port = await lab.start(`${name}.b`);
    // The first request of a chat starts the look. One with a tool result, or with the later
    // prompt, is answered with plain text.
    const agent = await startWith(({ text }) =>
      /Again|"role":"tool"/.test(text) ? { text: 'Fine.' } : runs(look),
    );
    const endings = {
      async cancel(chat: LabChat) {
        await chat.send({ type: 'cancel' });
      },
      async close({ id }: LabChat) {
        await agent.engine.closeAI(id);
      },
      // Ends the connection under the chat, which itself stays open and has to answer afterwards.
      lost: (_: LabChat, terminal: string) => agent.disconnect(terminal),
      'time-out': async () => {},
    };
    for (const [ending, end] of Object.entries(endings)) {
      const terminal = await agent.openTerminal(port);
      // For the time-out nothing is done from outside: the limit of 4 seconds has to end the look.
      // The others get 30, so that their own ending comes first.
      const settings = { commandTimeoutSecs: ending === 'time-out' ? 4 : 30 };
      const chat = await agent.start({ terminal }, { settings });
      // What takes longer than a look would go on if it were allowed.
      chat.decide = () => 'reject';
      await chat.prompt('Go');
      // The look has to be seen running first, or finding none below would prove nothing.
      await expect.poll(() => isRunning(look), patient).toBe(true);
      await end(chat, terminal);
      await expect.poll(() => isRunning(look), patient).toBe(false);
      // A closed chat takes no further prompt. The others have to be able to go on.
      if (ending === 'close') continue;
      // Whatever the turn still does is ended here, so that the next prompt does not wait behind
      // it. If nothing is at work, the session just tells that it is idle.
      await chat.send({ type: 'cancel' });
      const { messages } = await chat.say('Again');
      expect(messages.at(-1)?.content, ending).toBe('Fine.');
    }
  });

  test('ends what it has typed into a shell with the turn that is cancelled', async () => {
    // The process id stands behind the decimal point, so the command is unlike others while its
    // length hardly changes.
    const sleep = `sleep 999.${process.pid}`;
    // The last command keeps the turn going. Without it the turn would be over before the cancel,
    // and nothing would be left to abort.
    const agent = await startWith([
      uses('shell_io', { action: 'open' }),
      uses('shell_io', { action: 'write', input: `${sleep}\n` }),
      runs('sleep 20'),
    ]);
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto' });
    await chat.prompt('Go');
    // Once this run shows up, both steps for the shell are behind it and the line has been typed.
    await chat.seen(
      (event) => event.type === 'tool_execution' && event.execution.name === 'terminal_execute',
    );
    await expect.poll(() => isRunning(sleep), patient).toBe(true);
    await chat.send({ type: 'cancel' });
    await expect.poll(() => isRunning(sleep), patient).toBe(false);
  });

  test('has only the shell on restricted devices, and waits for its prompt', async () => {
    const startUp = await readFile(`${lab.folder}/home/.bashrc`, 'utf8');
    // Delays the prompt of a new shell, so that typing without waiting for it would come too
    // early.
    await putFile('.bashrc', `sleep 0.7\n${startUp}`);
    onTestFinished(() => putFile('.bashrc', startUp));
    // The same harmless question is typed before and after the reload, to see whether it is
    // treated differently.
    const agent = await startWith([
      uses('shell_io', { action: 'open' }),
      uses('shell_io', { action: 'write', input: 'show version\n' }),
      uses('shell_io', { action: 'write', input: 'sleep 1; reload\n' }),
      uses('shell_io', { action: 'write', input: 'show version\n' }),
      { text: 'Done.' },
    ]);
    const device = await agent.start({ terminal: await agent.openTerminal(port, { restrictedShell: true }) });
    device.decide = () => 'approve';
    await device.say('Which version runs there?');
    const [open, look, reload, again] = device.executions();
    expect(look).toMatchObject({ state: 'succeeded', result: { output: expect.stringContaining('show') } });
    // The message comes a second after the line was typed, so the echo alone does not end the
    // waiting. The lab's shell knows no reload, so nothing is restarted.
    expect(reload?.result?.output).toContain('not found');
    // The user's start-up files may lead into what he is doing there. Once something else was typed, the device may be waiting for anything.
    const asked = device.events.flatMap((event) =>
      event.type === 'tool_execution' && event.execution.state === 'awaiting_approval'
        ? event.execution.executionId
        : [],
    );
    // The first show version is missing here: it ran without a question, while the same line after
    // the reload had to be approved.
    expect(asked).toEqual([open, reload, again].map((run) => run?.executionId));
    const names = agent.service.requests[0]?.body.tools?.map(
      (tool) => (tool as { function: { name: string } }).function.name,
    );
    // No tool for commands or files is offered. The order is that of createTools, with the
    // question to the user added at the end by the session.
    expect(names).toEqual(['shell_io', 'web_fetch', 'update_tasks', 'ask_user_question']);
  });
});
