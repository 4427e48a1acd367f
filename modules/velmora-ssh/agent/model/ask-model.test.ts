import { createServer, request as send } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { ModelCall } from '#contract/ssh/agent-conversation.ts';
import type { AnswerEvent } from '#lab/model-answers.ts';
import { type Script, startModelService } from '#lab/model-service.ts';
import { askModel } from './ask-model.ts';
import { ModelError, withRetries } from './model-error.ts';
import type { ModelAccess, Question, Turn } from './protocol.ts';

const protocols = ['openai_responses', 'openai', 'anthropic'] as const;
const never = new AbortController().signal;
const silent = () => {};
const call = (command: string) => ({ name: 'terminal_execute', arguments: { command } });

async function startWith(script: Script) {
  const service = await startModelService(script);
  onTestFinished(() => service.close());
  const accessTo = (apiType: ModelAccess['apiType'], changes: Partial<ModelAccess> = {}): ModelAccess => ({
    apiType,
    baseUrl: service.url + (apiType === 'anthropic' ? '' : '/v1/'),
    apiKey: 'key-1',
    model: 'model-1',
    userAgent: 'Velmora',
    httpProxy: '',
    maxOutputTokens: 4096,
    customRequestBody: { temperature: 0.5, model: 'never', stream: false },
    ...changes,
  });
  return { service, accessTo };
}

const ask = (text: string): Question => ({
  system: 'You help.',
  tools: [{ name: 'terminal_execute', description: 'Runs a command.', parameters: { type: 'object' } }],
  turns: [{ role: 'user', text }],
});

/** Answers every call until none is left. */
async function talk(access: ModelAccess, turns: Turn[]) {
  for (;;) {
    const answer = await askModel(access, { ...ask(''), turns }, silent, never);
    turns.push(answer);
    if (!answer.calls.length) return answer;
    const results = answer.calls.map(({ id, input }) => ({ id, output: `Done: ${input}` }));
    turns.push({ role: 'results', results });
  }
}

test.each(protocols)(
  'keeps a conversation with tools over %s, and goes on with every other',
  async (first) => {
    const { service, accessTo } = await startWith(() => {
      const step = service.requests.length % 3;
      if (step === 1)
        return { reasoning: 'Two looks.', text: 'I look.', calls: [call('uptime'), call('df')] };
      return step === 2
        ? { reasoning: '', calls: [call('free')] }
        : { reasoning: 'Enough.', text: 'All is well.' };
    });
    const turns: Turn[] = [{ role: 'user', text: 'How is the host?' }];
    for (const apiType of [first, ...protocols.filter((other) => other !== first), first]) {
      const answer = await talk(accessTo(apiType), turns);
      expect(answer).toMatchObject({ text: 'All is well.', reasoning: 'Enough.', cutShort: false });
      expect(answer.usage?.cacheRead).toBeGreaterThan(0);
      turns.push({ role: 'user', text: 'And now?' });
    }
    const { headers, body, text } = service.requests[0] ?? { headers: {}, body: {}, text: '' };
    expect(headers['user-agent']).toBe('Velmora');
    expect(body).toMatchObject({ model: 'model-1', stream: true });
    expect(text.includes('"temperature":0.5')).toBe(first !== 'anthropic');
  },
);

test('understands servers that speak Chat Completions in their own way', async () => {
  type Chunk = { choices: { delta?: { tool_calls?: Record<string, unknown>[] } }[] };
  const eachCall = (change: (piece: Record<string, unknown>) => void) => (event: AnswerEvent) => {
    for (const piece of (event as unknown as Chunk).choices[0]?.delta?.tool_calls ?? []) change(piece);
    return event;
  };
  const oddities: Record<string, (event: AnswerEvent) => AnswerEvent | undefined> = {
    'no index': eachCall((piece) => delete piece.index),
    'finishes with "stop"': (event) => JSON.parse(JSON.stringify(event).replace('"tool_calls"}', '"stop"}')),
    'whole arguments': eachCall((piece) => {
      const { arguments: text } = piece.function as { arguments: string };
      piece.function = { name: 'terminal_execute', arguments: text ? '' : { command: 'uptime' } };
    }),
    'no usage': (event) => ((event as unknown as Chunk).choices.length ? event : undefined),
    'null instead of nothing': (event) =>
      JSON.parse(JSON.stringify(event).replace('"delta":{"', '"delta":{"reasoning":null,"refusal":null,"')),
  };
  for (const [oddity, alter] of Object.entries(oddities)) {
    const { accessTo } = await startWith([{ calls: [call('uptime')], alter }]);
    const answer = await askModel(accessTo('openai'), ask('Hi'), silent, never);
    expect(answer.calls, oddity).toMatchObject([{ name: 'terminal_execute', input: '{"command":"uptime"}' }]);
  }
});

test.each(protocols)(
  'gives up wishes that a model refuses, and its old reasoning, over %s',
  async (apiType) => {
    const { service, accessTo } = await startWith(({ text }) => {
      if (/include_usage|"summary":"auto"|adaptive/.test(text))
        return { status: 400, text: 'Not supported: that' };
      if (!text.includes('Done:')) return { reasoning: 'Hm.', calls: [call('uptime')] };
      const isPlain = text.includes('Result of terminal_execute');
      return isPlain ? { text: 'Fine.' } : { status: 400, text: 'The signature of the reasoning is invalid' };
    });
    const access = accessTo(apiType, { model: `odd-${apiType}` });
    await expect(talk(access, [{ role: 'user', text: 'Hi' }])).resolves.toMatchObject({ text: 'Fine.' });
    // Asked again, it remembers what the model refuses.
    const before = service.requests.length;
    await askModel(access, ask('Hi'), silent, never);
    expect(service.requests.length).toBe(before + 1);
  },
);

test('tries again only what may pass', async () => {
  const attempts: number[] = [];
  const tryWith = async (script: Script, changes: Partial<ModelAccess> = {}) => {
    attempts.length = 0;
    const { accessTo } = await startWith(script);
    const access = accessTo('openai', changes);
    return withRetries(
      2,
      never,
      (attempt) => attempts.push(attempt),
      () => askModel(access, ask('Hi'), silent, never),
    );
  };
  const busy = { status: 429, headers: { 'retry-after': '0.01' } };
  await expect(tryWith([busy, busy, { text: 'Here.' }])).resolves.toMatchObject({ text: 'Here.' });
  expect(attempts).toEqual([1, 2]);
  await expect(tryWith([busy, busy, busy])).rejects.toThrow('HTTP 429: As scripted');

  await expect(tryWith([{ status: 401, text: 'No such key: key-1' }])).rejects.toThrow(
    'HTTP 401: No such key: ***',
  );
  await expect(tryWith([], { baseUrl: 'http://127.0.0.1:1' })).rejects.toThrow('ECONNREFUSED');
  await expect(tryWith([], { baseUrl: 'nowhere' })).rejects.toThrow('not the address');
  expect(attempts).toEqual([]);
});

test.each([
  "This model's maximum context length is 128000 tokens. However, your messages resulted in 130000 tokens.",
  'prompt is too long: 205000 tokens > 200000 maximum',
  'input length and `max_tokens` exceed context limit: 190000 + 20000 > 200000',
  'The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).',
  'Request too large for model-1 on tokens per min (TPM): Limit 30000, Requested 45000.',
  "This model's maximum prompt length is 131072 but the request contains 537812 tokens.",
])('knows that a conversation is too long: "%s"', (message) => {
  expect(new ModelError(message, true, 500)).toMatchObject({ isTooLong: true, passes: false });
});

test.each([
  'Rate limit reached for model-1 on tokens per min (TPM): Limit 30000, Used 29000, Requested 4500.',
  'max_tokens: 100000 > 64000, which is the maximum allowed number of output tokens for model-1',
  'max_tokens is too large: 8192. This model supports at most 4096 completion tokens.',
  'You exceeded your current quota, please check your plan',
])('knows that it is something else: "%s"', (message) => {
  expect(new ModelError(message, true, 429)).toMatchObject({ isTooLong: false, passes: true });
});

test.each(protocols)('notices over %s that an answer breaks off', async (apiType) => {
  for (const how of ['cut', 'end'] as const) {
    const { accessTo } = await startWith([
      { text: 'All is well on this host.', delayMs: 2, breaks: { after: 4, how } },
    ]);
    const told: string[] = [];
    const answer = askModel(accessTo(apiType), ask('Hi'), (_, delta) => told.push(delta), never);
    await expect(answer).rejects.toMatchObject({ passes: true } satisfies Partial<ModelError>);
    expect(told.join('')).toMatch(/^All/);
  }
});

test.each([
  { more: Array(50_000).fill({}) },
  { choices: [{ delta: { reasoning_details: Array(9000).fill({}) } }] },
])('gives up an answer that would take seconds to read', async (bomb) => {
  const alter = (event: AnswerEvent) => ({ ...event, ...bomb });
  const { accessTo } = await startWith([{ text: 'x'.repeat(1400), alter }]);
  await expect(askModel(accessTo('openai'), ask(''), silent, never)).rejects.toMatchObject({ passes: false });
});

const longText = 'x'.repeat(4_000_000);

test.each([
  ['openai', { choices: [{ delta: { tool_calls: [longText] } }] }],
  ['anthropic', { usage: longText }],
  ['anthropic', { content_block: longText }],
] as const)('copies no long text in place of an object, over %s', async (apiType, odd) => {
  const { accessTo } = await startWith([{ text: 'Hi', alter: (event) => ({ ...event, ...odd }) }]);
  const before = process.threadCpuUsage().user;
  await expect(askModel(accessTo(apiType), ask(''), silent, never)).rejects.toMatchObject({ passes: false });
  // In microseconds. To copy it takes several times as long.
  expect(process.threadCpuUsage().user - before).toBeLessThan(2_500_000);
});

test('keeps nothing that the database could not read', async () => {
  const deep = JSON.parse(`${'['.repeat(1500)}${']'.repeat(1500)}`);
  const { accessTo } = await startWith([{ calls: [{ name: 'update_tasks', arguments: { deep } }] }]);
  await expect(askModel(accessTo('anthropic'), ask('Hi'), silent, never)).rejects.toThrow('too long');
});

test('sends no conversation that no model could read', async () => {
  const { service, accessTo } = await startWith([{ text: 'Hello.' }]);
  const endless = ask('x'.repeat(17_000_000));
  await expect(askModel(accessTo('openai'), endless, silent, never)).rejects.toMatchObject({
    isTooLong: true,
  });
  expect(service.requests).toEqual([]);
});

test('gives up a text without end', async () => {
  const long = (event: AnswerEvent) =>
    JSON.parse(JSON.stringify(event).replace('xxxxxxx', 'x'.repeat(100_000)));
  const { accessTo } = await startWith([{ text: 'x'.repeat(700), alter: long }]);
  let told = 0;
  const tell = (_: string, delta: string) => {
    told += delta.length;
  };
  await expect(askModel(accessTo('openai'), ask(''), tell, never)).rejects.toThrow('too long');
  expect(told).toBeLessThan(4_000_000);
});

test('keeps of complaints and names of tools only as much as somebody reads', async () => {
  const endless = { name: 'x'.repeat(100_000), arguments: {} };
  const { accessTo: accessToTools } = await startWith([{ text: '', calls: [endless] }]);
  const { calls } = await askModel(accessToTools('openai'), ask(''), silent, never);
  expect(calls[0]?.name).toMatch(/^x{200}$/);

  const alter = () => ({ error: { message: 'x'.repeat(1_000_000) } }) as never;
  const { accessTo } = await startWith([{ text: 'Hello.', alter }]);
  const failure = await askModel(accessTo('openai'), ask(''), silent, never).catch((error: Error) => error);
  expect((failure as Error).message).toMatch(/^x{1000}$/);
});

test.each(protocols)('lives with whatever comes over %s', async (apiType) => {
  // The same odd streams in every run.
  let seed = 4711;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const oddValues = [null, 0, -1, 1e9, '', 'x', '__proto__', [], {}, [null], true];
  const spoil = (value: unknown): unknown => {
    if (random(12) === 0) return oddValues[random(oddValues.length)];
    if (!value || typeof value !== 'object') return value;
    const entries = Object.entries(value).map(([name, part]) => [name, spoil(part)]);
    return Array.isArray(value) ? entries.map(([, part]) => part) : Object.fromEntries(entries);
  };
  const answer = { reasoning: 'Hm.', text: 'I look.', calls: [call('uptime'), call('df')] };
  const { accessTo } = await startWith(() => ({ ...answer, alter: (event) => spoil(event) as AnswerEvent }));
  const start = performance.now();
  for (let round = 0; round < 150; round++) {
    const ended = await askModel(accessTo(apiType), ask('Hi'), silent, never).catch((error) => error);
    if (ended instanceof Error) expect(ended, ended.stack).toBeInstanceOf(ModelError);
    else {
      const words = ended.calls.flatMap((one: ModelCall) => [one.id, one.name, one.input]);
      expect([...words, ended.text, ended.reasoning].every((word) => typeof word === 'string')).toBe(true);
      expect(Object.values(ended.usage ?? {}).every(Number.isSafeInteger)).toBe(true);
    }
  }
  expect(performance.now() - start).toBeLessThan(20_000);
  // No answer changes what all lists have.
  expect(Object.keys(Array.prototype)).toEqual([]);
});

test('goes through the proxy of the profile', async () => {
  const { accessTo } = await startWith([{ text: 'Here.' }]);
  const logins: (string | undefined)[] = [];
  const proxy = createServer((request, response) => {
    logins.push(request.headers['proxy-authorization']);
    const { method, headers } = request;
    const onward = send(request.url ?? '', { method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.pipe(response);
    });
    request.pipe(onward);
  });
  await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void proxy.close().closeAllConnections());
  const httpProxy = `http://me:secret@127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const answer = await askModel(accessTo('openai', { httpProxy }), ask('Hi'), silent, never);
  expect(answer.text).toBe('Here.');
  expect(logins).toEqual([`Basic ${Buffer.from('me:secret').toString('base64')}`]);

  proxy.on('connect', (_, client) => {
    client.on('error', () => {}).write(`HTTP/1.1 200 OK\r\nX: ${'endless'.repeat(20_000)}`);
  });
  const secure = accessTo('openai', { httpProxy, baseUrl: 'https://model.example' });
  await expect(askModel(secure, ask('Hi'), silent, never)).rejects.toThrow('proxy unusable');
});

test('cancels at once, and the service notices', async () => {
  const { service, accessTo } = await startWith([{ text: 'Slow', breaks: { after: 2, how: 'stall' } }]);
  const controller = new AbortController();
  const answer = askModel(accessTo('openai_responses'), ask('Hi'), silent, controller.signal);
  await expect.poll(() => service.requests.length).toBe(1);
  const start = performance.now();
  controller.abort(new Error('stopped'));
  await expect(answer).rejects.toThrow('stopped');
  expect(performance.now() - start).toBeLessThan(3000);
  await expect.poll(() => service.requests[0]?.aborted).toBe(true);
});
