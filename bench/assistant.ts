/*
 * Measures the assistant's own share of the time in two settings. `rows` first drives the engine
 * against a small model service in a worker thread, and takes processor time for starts and long
 * chats, but clock time for the delay of the last token. `compareLooks` then has a scripted model
 * ask for commands on a lab server and times the same commands over a shared `ssh` connection.
 * Rounds run one after another, because the listeners and the shared variables can't tell two
 * turns apart. Each figure is the median of its rounds.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { chmod } from 'node:fs/promises';
import { promisify } from 'node:util';
import { Worker } from 'node:worker_threads';
import type { AgentStartRequest, AIGlobalHost } from '#contract/ssh/agent.ts';
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import { openLab } from '#lab/lab.ts';
import { runs, startLabAgent, startRequest } from '#lab/lab-agent.ts';
import { createVelmoraSSH } from '#modules/velmora-ssh/velmora-ssh.ts';
import { median, type Row } from './row.ts';

const rounds = 15;

/** What the assistant itself adds to the time of its model. */
export async function rows(): Promise<Row[]> {
  const service = await startService();
  const engine = createVelmoraSSH({ folder: '/nonexistent' });
  // Only `startAI` lies between the two readings of the processor time. Building the request is
  // not counted.
  const start = async (hosts: AIGlobalHost[], conversation: AIConversation | null) => {
    const request = startRequest(service.url, { hosts }, {});
    const whole: AgentStartRequest = { ...request, initialConversation: conversation };
    const begin = process.threadCpuUsage();
    const id = await engine.startAI(whole);
    return { id, ms: workSince(begin) };
  };
  /** Resolves when the turn is over. */
  const say = async (id: string) => {
    // The listener is there before the prompt is sent, so a quick `idle` can't be missed. It
    // doesn't look at the chat's id, so only one turn may run at a time. The result is the moment
    // of the last text, not that of `idle`.
    const { promise, resolve } = Promise.withResolvers<number>();
    let lastText = 0;
    const unlisten = engine.listen('onAIEvent', ({ event: { type } }) => {
      // `performance.now()` counts from the start of its own thread. With `timeOrigin` added, the
      // time can be compared with the one that the worker takes.
      if (type === 'assistant_text') lastText = performance.timeOrigin + performance.now();
      if (type === 'idle') resolve(lastText);
    });
    await engine.sendAI(id, { type: 'prompt', text: 'Hi', model: 'm', clientMessageId: 'c' });
    const seen = await promise;
    unlisten();
    return seen;
  };

  const hosts = manyHosts(5000);
  const starts: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const { id, ms } = await start(hosts, null);
    starts.push(ms);
    // Closed outside the measured part, so that the chats of earlier rounds don't pile up.
    await engine.closeAI(id);
  }

  const delays: number[] = [];
  const short = await start([], null);
  for (let round = 0; round < rounds; round++) {
    const seen = await say(short.id);
    // Asked only after the turn is over, when the worker's `last` belongs to this turn.
    delays.push(seen - (await service.lastSent()));
  }

  const long = await start([], longConversation(10_000));
  const costs: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const before = process.threadCpuUsage();
    await say(long.id);
    // Turning the chat into JSON stands for handing it to a page, and its cost counts. The wait
    // for the service doesn't, since a waiting thread uses no processor time.
    JSON.stringify(await engine.takeOverAI(long.id));
    costs.push(workSince(before));
  }
  await engine.close();
  await service.stop();
  const limit = { unit: 'ms', bar: 1, better: 'lower' } as const;
  return [
    { what: 'From the last token of a model to its event', ours: median(delays), yardstick: 5, ...limit },
    {
      what: 'Work for a turn after 10,000 messages, handed to a new page',
      ours: median(costs),
      yardstick: 50,
      ...limit,
    },
    {
      what: 'Start of a chat over 5,000 hosts with their keys',
      ours: median(starts),
      yardstick: 100,
      ...limit,
    },
    ...(await compareLooks()),
  ];
}

/** From a model's wish to the answer that it gets, and the same command over an open connection of OpenSSH. */
async function compareLooks(): Promise<Row[]> {
  const lab = await openLab();
  const port = await lab.start('sshd');
  // `ssh` refuses a private key that others can read.
  await chmod(`${lab.folder}/keys/ed25519`, 0o600);
  // `-S` names the control socket that all these calls share. The `catch` lets a command that ends
  // with an error count like any other.
  const ssh = (...args: string[]) =>
    promisify(execFile)('ssh', ['-S', `${lab.folder}/line`, '-p', port, ...args]).catch(() => {});
  const login = ['-i', `${lab.folder}/keys/ed25519`, '-o', 'StrictHostKeyChecking=no'];
  // `-M` makes this connection the master, `-N` runs no command and `-f` sends it to the
  // background. The timed calls below go through it and pay for no new login.
  await ssh('-o', 'UserKnownHostsFile=/dev/null', ...login, '-MNf', 'tester@127.0.0.1');
  let wished = 0;
  let command = '';
  const ours: number[] = [];
  // The model is asked twice in a turn, and `wished` tells which time it is. At 1000 ms it is 0,
  // so the time is kept and the command is returned. At 1012 ms the result is there, 12 goes into
  // `ours`, `wished` is 0 again, and `Done.` ends the turn.
  const agent = await startLabAgent(() => {
    if (wished) ours.push(performance.now() - wished);
    wished = wished ? 0 : performance.now();
    return wished ? runs(command) : { text: 'Done.' };
  });
  const chat = await agent.start({ terminal: await agent.openTerminal(port) });
  const rows: Row[] = [];
  // The loop assigns the outer `command`, which the model's callback reads when it is asked.
  for (command of ['df -h', 'cat /etc/os-release', 'tail -n 3 /etc/hosts | grep -c .']) {
    // Emptied in place, because the callback goes on pushing into this same array.
    ours.length = 0;
    const yardstick: number[] = [];
    for (let round = 0; round < rounds; round++) {
      await chat.say('Go');
      const start = performance.now();
      await ssh('tester@127.0.0.1', command);
      yardstick.push(performance.now() - start);
    }
    const times = { ours: median(ours), yardstick: median(yardstick) };
    rows.push({ what: `The assistant's "${command}"`, ...times, unit: 'ms', bar: 2, better: 'lower' });
  }
  // Ends the master in the background, which would otherwise outlive the bench.
  await ssh('-O', 'exit', 'tester@127.0.0.1');
  await agent.close();
  await lab.close();
  return rows;
}

/** Of this thread alone, so that other programs on the machine don't count. */
function workSince(start: NodeJS.CpuUsage): number {
  // The figures are in microseconds: 3000 of user and 1000 of system time give 4 ms.
  const { user, system } = process.threadCpuUsage(start);
  return (user + system) / 1000;
}

/** In a thread of its own: what the service does is no work of ours. */
async function startService() {
  // The backslashes are doubled so that the worker's source still has `\n` as an escape. The
  // service sends one text, waits 5 ms, notes the time and sends the last one, so the noted time
  // comes just before the write.
  const worker = new Worker(
    `const { parentPort } = require('node:worker_threads');
    let last = 0;
    const server = require('node:http').createServer((request, response) => {
      request.resume().on('end', () => {
        const say = (delta, finish_reason = null) =>
          response.write('data: ' + JSON.stringify({ choices: [{ index: 0, delta, finish_reason }] }) + '\\n\\n');
        response.writeHead(200, { 'content-type': 'text/event-stream' });
        say({ content: 'All is ' });
        setTimeout(() => {
          last = performance.timeOrigin + performance.now();
          say({ content: 'well.' });
          say({}, 'stop');
          response.end('data: [DONE]\\n\\n');
        }, 5);
      });
    });
    server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port));
    parentPort.on('message', () => parentPort.postMessage(last));`,
    { eval: true },
  );
  // The first message is the port, which the system chose because of `listen(0)`.
  const [port] = await once(worker, 'message');
  return {
    url: `http://127.0.0.1:${port}`,
    async lastSent(): Promise<number> {
      // The content doesn't matter: the worker answers every message with `last`. `once` takes the
      // next message, so calls must not overlap.
      worker.postMessage('last');
      return (await once(worker, 'message'))[0];
    },
    stop: () => worker.terminate(),
  };
}

function manyHosts(count: number): AIGlobalHost[] {
  return Array.from({ length: count }, (_, index) => ({
    source: 'local',
    id: `host-${index}`,
    name: `web-${index}.example`,
    address: `127.0.${index >> 8}.${index & 255}`,
    port: 22,
    groupIds: [`group-${index % 40}`],
    searchText: 'Production/Web',
    restrictedShell: false,
  }));
}

/** Questions, answers and runs, as they come in long work. */
function longConversation(count: number): AIConversation {
  const createdAt = 1;
  const messages = Array.from({ length: count }, (_, index): MessageRecord => {
    const id = `message-${index}`;
    // Gives a call and its run the same id: index 5 gives 5 - 1 + 1 and index 6 gives 6 - 2 + 1,
    // both `call-5`.
    const call = `call-${index - (index % 4) + 1}`;
    if (index % 4 === 0) return { id, role: 'user', createdAt, content: 'How is the host doing?' };
    if (index % 4 === 3)
      return { id, role: 'assistant', createdAt, content: 'It is doing well. '.repeat(10) };
    if (index % 4 === 1) {
      const calls = [{ id: call, name: 'terminal_execute', input: '{"command":"uptime"}' }];
      return { id, role: 'assistant', createdAt, content: 'I look.', assistantToolCalls: calls };
    }
    const result = { output: 'load average: 0.00, 0.01, 0.05\n'.repeat(10), exitCode: 0, durationMs: 10 };
    const run = {
      executionId: id,
      name: 'terminal_execute',
      state: 'succeeded',
      providerCallId: call,
    } as const;
    return {
      id,
      role: 'tool',
      createdAt,
      toolExecution: { ...run, arguments: { command: 'uptime' }, result },
    };
  });
  return { id: 'long', scopeType: 'global', messages, createdAt, updatedAt: createdAt };
}
