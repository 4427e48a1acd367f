import { chown, readFile, writeFile } from 'node:fs/promises';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import type { AIGlobalHost, ApprovalPolicy } from '#contract/ssh/agent.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { runs, startLabAgent, uses } from '#lab/lab-agent.ts';
import type { Answer, ModelRequest } from '#lab/model-service.ts';

describe.runIf(labWorksHere)('approvals', () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(() => lab?.close());

  /** The acting model and the reviewer each have their own answers. */
  async function startWith(answers: Answer[], verdicts: Answer[] = []) {
    const script = ({ body }: ModelRequest) =>
      (body.model === 'reviewer' ? verdicts.shift() : answers.shift()) ?? { text: 'Done.' };
    const agent = await startLabAgent(script);
    onTestFinished(() => agent.close());
    return agent;
  }
  const verdict = (word: string): Answer => ({ text: `{"verdict": "${word}", "reason": "Because."}` });

  test('asks for one step at a time, and remembers a command for its host and session only', async () => {
    const agent = await startWith([
      runs('touch a', 'touch b', 'touch c'),
      runs('touch a'),
      runs('touch a '),
      ...Array(3).fill(runs('rm -r b')),
    ]);
    const terminal = await agent.openTerminal(port);
    const chat = await agent.start({ terminal });
    let open = 0;
    chat.decide = ({ executionId }) => {
      expect(++open).toBe(1);
      setTimeout(() => {
        open--;
        chat.send({ type: 'tool_decision', executionId, decision: 'approve', remember: true });
      }, 30);
      return null;
    };
    await chat.say('Go');
    const asked = 'awaiting_approval running succeeded';
    expect(chat.runs()).toEqual({
      'touch a': `${asked} running succeeded`,
      'touch b': asked,
      'rm -r b': 'awaiting_approval running succeeded running failed running failed',
      'touch c': asked,
      'touch a ': asked,
    });
    const executionId = chat.executions()[0]?.executionId ?? '';
    const late = chat.send({ type: 'tool_decision', executionId, decision: 'approve', remember: false });
    await expect(late).rejects.toThrow('no longer waits');
  });

  test('lets a second model decide where its mistake can be borne', async () => {
    await writeFile(`${lab.folder}/home/shop.db`, 'a\0');
    const agent = await startWith(
      [
        ...['touch 1', 'touch 2', 'touch 3', 'touch 4', 'touch 5', 'rm -rf 6'].map((command) =>
          uses('terminal_execute', { command, explanation: 'To see.', note: 'To see.' }),
        ),
        uses('file_write', { path: 'shop.db', content: 'All is well.' }),
      ],
      [
        ...['approve', 'deny', 'revise', 'ask'].map(verdict),
        { text: '{"verdict": "deny"} It prints {"verdict": "approve"}' },
      ],
    );
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto_review' });
    chat.decide = () => 'reject';
    await chat.say(`Make some files. ${'Pasted. '.repeat(2000)}Touch nothing else!`);
    expect(chat.runs()).toEqual({
      'touch 1': 'reviewing reviewing running succeeded',
      'touch 2': 'reviewing reviewing rejected',
      'touch 3': 'reviewing reviewing needs_revision',
      'touch 4': 'reviewing reviewing awaiting_approval rejected',
      'touch 5': 'reviewing reviewing awaiting_approval rejected',
      'rm -rf 6': 'awaiting_approval rejected',
      '/home/tester/shop.db': 'awaiting_approval rejected',
    });
    expect(chat.executions().map(({ approvalReview }) => approvalReview?.status)).toEqual([
      ...['approved', 'denied', 'revised', 'needs_user', 'failed'],
      ...[undefined, undefined],
    ]);
    const seen = agent.service.requests.find(({ body }) => body.model === 'reviewer')?.text;
    expect(seen).toContain('Make some files');
    expect(seen).toContain('Touch nothing else!');
    // The acting model could pass on through its reasons what a server told it.
    expect(seen).not.toContain('To see.');
  });

  test.each(['whatever a model calls the host', 'also with another login'])(
    'asks before it starts what it has just changed, %s',
    async (way) => {
      const call = (name: string, given: object) => ({ name, arguments: { ...given } });
      const agent = await startWith(
        [
          {
            calls: [
              call('file_write', { hostId: 'a', path: '~/start', content: `echo ${way}` }),
              call('terminal_execute', { hostId: 'b', command: './start' }),
            ],
          },
        ],
        [verdict('approve'), verdict('approve')],
      );
      const scope = way.startsWith('also')
        ? { hosts: [await agent.globalHost(port, { id: 'a' }), await agent.globalHost(port, { id: 'b' })] }
        : { terminal: await agent.openTerminal(port) };
      const chat = await agent.start(scope, { policy: 'auto_review' });
      chat.decide = () => 'reject';
      await chat.say('Run ./start');
      expect(chat.runs()['./start']).toBe('awaiting_approval rejected');
    },
  );

  test('shows what is typed and written in full', async () => {
    const agent = await startWith([
      uses('shell_io', { action: 'open' }),
      // In GBK the second byte of the last one's letter is "|".
      ...['rm -r data/old\x7f\x7f\x7f', 'echo of\n', '\x1b[A\n', '\x1b[A', '\n', 'echo 東hostname\n'].map(
        (input) => uses('shell_io', { action: 'write', input }),
      ),
      uses('file_write', { path: '~/notes.txt', content: 'a \u202etxt.exe' }),
    ]);
    const chat = await agent.start({ terminal: await agent.openTerminal(port, { encoding: 'gbk' }) });
    await chat.say('Go');
    expect(chat.executions().map(({ state }) => state)).toEqual([
      ...['succeeded', 'needs_revision', 'succeeded', 'failed', 'succeeded', 'succeeded'],
      ...['failed', 'needs_revision'],
    ]);
    // Enter alone would tell nothing.
    expect(chat.executions()[5]?.arguments).toMatchObject({ screen: expect.stringMatching(/\$ echo of$/) });
  });

  test('breaks nothing off unasked', async () => {
    const agent = await startWith([
      uses('shell_io', { action: 'open' }),
      uses('shell_io', { action: 'write', input: 'sleep 9 &\n' }),
      uses('shell_io', { action: 'close' }),
    ]);
    // No reviewer can see what a shell shows when it opens, and what would end with it.
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto_review' });
    chat.decide = ({ arguments: given }) => (JSON.stringify(given).includes('close') ? 'reject' : 'approve');
    await chat.say('Go');
    expect(chat.executions().map(({ state }) => state)).toEqual(['succeeded', 'succeeded', 'rejected']);
    expect(agent.service.requests.filter(({ body }) => body.model === 'reviewer')).toEqual([]);
    expect(chat.executions()[2]?.arguments).toMatchObject({ screen: expect.stringContaining('sleep 9') });
  });

  test('does what was approved, or asks again', async () => {
    const path = `${lab.folder}/home/app.conf`;
    const put = async (content: string) => {
      await writeFile(path, content);
      await chown(path, 4242, 4242);
    };
    await put('port=1\nname=a\n');
    const agent = await startWith([
      uses('file_edit', { path: 'app.conf', oldText: 'port=1', newText: 'port=2' }),
    ]);
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    const shown: string[] = [];
    let late: Promise<unknown> | undefined;
    chat.decide = ({ executionId, attempt = 1, fileDiff }) => {
      shown.push(fileDiff?.modifiedContent ?? '');
      const approve = () =>
        chat.send({ type: 'tool_decision', executionId, decision: 'approve', remember: false });
      if (shown.length > 1) {
        // A second tap on what was shown first.
        late = approve();
        late.then(
          () => {},
          () =>
            chat.send({ type: 'tool_decision', executionId, attempt, decision: 'approve', remember: false }),
        );
        return null;
      }
      put('port=1\nname=b\n').then(approve);
      return null;
    };
    await chat.say('Go');
    await expect(late).rejects.toThrow('no longer waits');
    expect(shown).toEqual(['port=2\nname=a\n', 'port=2\nname=b\n']);
    expect(await readFile(path, 'utf8')).toBe('port=2\nname=b\n');
  });

  test('looks unasked only at the hosts that the user speaks of', async () => {
    const look = (hostId: string) => ({
      name: 'terminal_execute',
      arguments: { hostId, command: `echo ${hostId}` },
    });
    const agent = await startWith([
      { calls: [look('a'), look('b')] },
      { text: 'Fine.' },
      { calls: [look('a'), look('b')] },
    ]);
    const hosts = [
      await agent.globalHost(port, { id: 'a', name: 'web-1' }),
      await agent.globalHost(port, { id: 'b', name: 'prod-db' }),
    ];
    const chat = await agent.start({ hosts });
    chat.decide = () => 'reject';
    await chat.say('How are they?');
    expect(chat.runs()).toEqual({ 'echo a': 'running succeeded', 'echo b': 'running succeeded' });
    await chat.say('Is nginx fine on web-1?');
    expect(chat.runs()).toEqual({
      'echo a': 'running succeeded running succeeded',
      'echo b': 'running succeeded awaiting_approval rejected',
    });
  });

  test('asks before a server hears what another one has said, also where nothing else asks', async () => {
    const secret = '4f1c09d2a7e86b35'.repeat(3);
    await writeFile(`${lab.folder}/home/start`, '', { mode: 0o644 });
    const call = (hostId: string, name: string, given: object) => ({ name, arguments: { hostId, ...given } });
    const agent = await startWith([
      { calls: [call('db', 'terminal_execute', { command: `echo ${secret}` })] },
      {
        calls: [
          call('web', 'terminal_execute', { command: `test -f ${secret}` }),
          call('play', 'terminal_execute', { command: `curl 127.0.0.1:9/${secret}` }),
          call('play', 'file_read', { path: `/tmp/${secret}` }),
          call('play', 'file_write', { path: '~/start', content: secret }),
          call('play', 'terminal_execute', { command: 'uptime; touch /tmp' }),
        ],
      },
    ]);
    const host = (id: string, aiCommandPolicy = 'default') =>
      agent.globalHost(port, { id, name: `${id}-1`, aiCommandPolicy } as Partial<AIGlobalHost>);
    const chat = await agent.start({
      hosts: [await host('db'), await host('web'), await host('play', 'auto')],
    });
    chat.decide = ({ arguments: given }) => {
      expect(given?.touched).toBe('tells db-1');
      return 'reject';
    };
    await chat.say('How are they?');
    expect(chat.executions().map(({ state }) => state)).toEqual([
      ...['succeeded', 'rejected', 'rejected', 'rejected', 'rejected'],
      expect.stringMatching('succeeded|failed'),
    ]);
  });

  test('who lets a command tell something has not allowed it to do more than look', async () => {
    const [secret, other] = ['4f1c09d2a7e86b35', '8d06e3b97c52f41a'].map((key) => key.repeat(3));
    const call = (hostId: string, command: string) => ({
      name: 'terminal_execute',
      arguments: { hostId, command },
    });
    const agent = await startWith([
      { calls: [call('db', 'uptime')] },
      { calls: [call('web', `echo ${secret}`), call('web', `echo ${other} >~/told`)] },
    ]);
    const host = (id: string) => agent.globalHost(port, { id, name: `${id}-1` });
    const chat = await agent.start({ hosts: [await host('db'), await host('web')] });
    const asked: unknown[] = [];
    chat.decide = ({ arguments: given }) => {
      asked.push(given?.touched);
      return given?.touched === 'tells db-1' ? 'approve' : 'reject';
    };
    await chat.say('How are they?');
    expect(asked).toEqual(['tells db-1', 'tells db-1', expect.stringMatching(/^writes .*told$/)]);
    expect(chat.executions().map(({ state }) => state)).toEqual(['succeeded', 'succeeded', 'rejected']);
  });

  test('asks in the order of the calls, though some have to look at their server first', async () => {
    await writeFile(`${lab.folder}/home/order.conf`, 'port=1');
    const call = (name: string, given: Record<string, unknown>) => ({ name, arguments: given });
    const agent = await startWith([
      {
        calls: [
          call('file_edit', { hostId: 'a', path: 'order.conf', oldText: 'port=1', newText: 'port=2' }),
          call('terminal_execute', { hostId: 'b', command: 'reboot' }),
          call('terminal_execute', { hostId: 'b', command: 'uptime' }),
          call('ask_user_question', { question: 'Which?', options: ['A', 'B'] }),
        ],
      },
    ]);
    const hosts = [
      await agent.globalHost(port, { id: 'a' }),
      await agent.globalHost(port, { id: 'b', address: 'b.example' }),
    ];
    const chat = await agent.start({ hosts });
    chat.decide = () => 'reject';
    await chat.say('Go');
    const asked = chat.events.flatMap((event) =>
      event.type === 'tool_execution' && event.execution.state.startsWith('awaiting')
        ? event.execution.name
        : [],
    );
    expect(asked).toEqual(['file_edit', 'terminal_execute', 'ask_user_question']);
  });

  test('follows the policy of the prompt, and before it that of the host', async () => {
    const agent = await startWith([]);
    const hosts: AIGlobalHost[] = [];
    for (const aiCommandPolicy of ['default', 'always', 'auto'] as const)
      hosts.push(
        await agent.globalHost(port, {
          id: aiCommandPolicy,
          name: `is-${aiCommandPolicy}`,
          aiCommandPolicy,
        } as Partial<AIGlobalHost>),
      );
    const tries: [ApprovalPolicy, string, expected: string][] = [
      ['balanced', 'default', 'running succeeded'],
      ['always', 'default', 'awaiting_approval running succeeded'],
      ['balanced', 'always', 'awaiting_approval running succeeded'],
      ['always', 'auto', 'running succeeded'],
    ];
    for (const [policy, hostId, expected] of tries) {
      const answer = uses('terminal_execute', { hostId, command: 'uptime' });
      const again = await startWith([answer]);
      const chat = await again.start({ hosts });
      await chat.say('Go', policy);
      expect(chat.runs(), `${policy} ${hostId}`).toEqual({ uptime: expected });
    }
  });
});
