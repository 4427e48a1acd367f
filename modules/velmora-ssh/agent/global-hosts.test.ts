import { readFile } from 'node:fs/promises';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import type { AIGlobalHost, HostLogin } from '#contract/ssh/agent.ts';
import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { startLabAgent, uses } from '#lab/lab-agent.ts';
import { labHost } from '#lab/lab-engine.ts';
import type { Answer } from '#lab/model-service.ts';

describe.runIf(labWorksHere)('the assistant on all hosts', () => {
  let lab: Lab;
  let ports: string[];
  beforeAll(async () => {
    lab = await openLab();
    ports = [await lab.start('sshd'), await lab.start('dropbear')];
  });
  afterAll(() => lab?.close());

  const startWith = async (answers: Answer[]) => {
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'Done.' });
    onTestFinished(() => agent.close());
    return agent;
  };
  const on = (hostId: string, command: string) => ({
    name: 'terminal_execute',
    arguments: { hostId, command },
  });

  test('connects to them as it needs them', async () => {
    const answers: Answer[] = [];
    const agent = await startWith(answers);
    const [first, second] = await Promise.all(ports.map((port) => agent.globalHost(port)));
    if (!first || !second) throw new Error('Two hosts are missing.');
    const port = ports[0] as string;
    const connection = await agent.knownHost(port);
    const privateKey = await readFile(`${lab.folder}/keys/ed25519`, 'utf8');
    const logins: Record<string, HostLogin | Error> = {
      // The home of a service may have its logs in it.
      [first.id]: {
        connection,
        environment: { API_TOKEN: 'planted-token', LANG: 'zh_CN.GBK', HOME: '/var' },
      },
      new: { connection: labHost(port), environment: {} },
      broken: new Error('No credential.'),
      device: { connection: { ...connection, restrictedShell: true }, environment: {} },
      // With a managed key, straight through the gateway.
      asset: {
        connection: {
          ...connection,
          ...{ authMethod: 'privateKey', password: null, privateKey, passphrase: null },
          ...{ zorvaneBaseUrl: 'https://127.0.0.1:1', zorvaneProxyUrl: null, zorvaneProxyToken: null },
        } as SSHConnectionConfig,
        environment: {},
      },
    };
    for (const [id, login] of Object.entries(logins)) agent.logins.set(id, login);
    const hosts: AIGlobalHost[] = [
      first,
      { ...second, groupIds: ['group-1'], searchText: 'Rack/East', customId: 'prod-2' },
      { ...first, id: 'new' },
      { ...first, id: 'broken' },
      { ...first, id: 'device', restrictedShell: true },
      { ...first, id: 'asset', name: 'Shop', address: 'Staging', source: 'zorvane', profileId: 'bastion' },
    ];
    answers.push(
      uses('search_hosts', { keyword: 'east rack prod-2' }),
      {
        reasoning: '',
        calls: [
          ...[first.id, second.id].flatMap((id) => [on(id, 'id -u'), on(id, 'pwd')]),
          ...['asset', 'new', 'broken', 'device', 'nowhere', 'zorvane:other:shop'].map((id) =>
            on(id, 'id -u'),
          ),
          { name: 'shell_io', arguments: { hostId: 'device', action: 'open' } },
        ],
      },
      { reasoning: '', calls: [on(first.id, 'echo 值 $API_TOKEN $LANG $LC_ALL')] },
      { reasoning: '', calls: [on(first.id, 'echo $LC_ALL'), on(first.id, 'cat /var/log/btmp')] },
    );
    const chat = await agent.start({ hosts });
    const mention = '[West](velmora://mention/group?source=local&id=group-1)';
    await chat.say(`Look at ${mention}`);
    const [found, ...ran] = chat.executions().map(({ state, result }) => `${state}: ${result?.output}`);
    expect(found).toContain(`"total": 1`);
    const outputs = ran.join('\n');
    expect(outputs.match(/succeeded: 4242/g)).toHaveLength(3);
    expect(outputs).toContain('SSH host key is unknown. The user has not trusted it.');
    expect(outputs).toContain("can't be reached: No credential.");
    expect(outputs).toContain('takes no commands');
    expect(outputs).toContain('no host with this id');
    expect(outputs).toContain('Another host of its name is another server.');
    expect(outputs).toMatch(/succeeded: .*\$ /s);
    expect(outputs).toContain('succeeded: 值 $API_TOKEN ');
    expect(ran.slice(-2)).toEqual(['succeeded: C\n', 'succeeded: ']);
    // One that could not even be prepared says what was to be done, and where.
    expect(chat.executions().find(({ arguments: given }) => given?.hostId === 'broken')).toMatchObject({
      state: 'failed',
      arguments: { command: 'id -u', hostName: expect.stringContaining('web-') },
    });
    const names = chat.executions().map((run) => (run.arguments as { hostName?: string })?.hostName);
    expect(names).toEqual(expect.arrayContaining([second.name, 'Shop (Staging)']));
    // Others are called like the first one.
    expect(names).toContain(`${first.name} (127.0.0.1:${first.port})`);
    expect(agent.service.requests[0]?.text).toContain(`\\"hostId\\":\\"${second.id}\\"`);

    // What it connects with stays where it is.
    const all = JSON.stringify([
      agent.service.requests.map(({ text }) => text),
      chat.events,
      await chat.state(),
    ]);
    expect(all).not.toMatch(/pw-1|planted-token|planted-api-key/);
  });

  test('tries a refused login no second time, as servers shut out who does', async () => {
    const [port = ''] = ports;
    const calls = ['id', 'pwd'].map((command) => ({ reasoning: '', calls: [on(`host-${port}`, command)] }));
    const agent = await startWith(calls);
    const connection = { ...(await agent.knownHost(port)), password: 'old' } as SSHConnectionConfig;
    agent.logins.set(`host-${port}`, { connection, environment: {} });
    const chat = await agent.start({ hosts: [await agent.globalHost(port)] });
    await chat.say('Go');
    expect(chat.executions().map(({ state }) => state)).toEqual(['failed', 'failed']);
    const log = await readFile(`${lab.folder}/sshd/log`, 'utf8');
    expect(log.match(/Authentication failure/g)).toHaveLength(1);
  });
});
