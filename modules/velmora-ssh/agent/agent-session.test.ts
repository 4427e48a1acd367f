import { expect, onTestFinished, test } from 'vitest';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import { startLabAgent, uses } from '#lab/lab-agent.ts';
import type { Answer, Script } from '#lab/model-service.ts';

async function startWith(script: Script) {
  const agent = await startLabAgent(script);
  onTestFinished(() => agent.close());
  return agent;
}
const scope = { hosts: [] };
const texts = ({ messages }: AIConversation) => messages.map(({ role, content }) => `${role}: ${content}`);
const question = uses('ask_user_question', { question: 'Which?' });
const slow: Answer = {
  text: 'A long, long answer that nobody waits for.',
  delayMs: 5,
  breaks: { after: 5, how: 'stall' },
};

test('takes up one prompt after the other, as they stand when their turn comes', async () => {
  const agent = await startWith([question, { text: 'One.' }, { text: 'Two.' }]);
  const chat = await agent.start(scope);
  chat.answer = null;
  await Promise.all([chat.prompt('first'), chat.prompt('second'), chat.prompt('third')]);
  await chat.send({ type: 'update_queued_message', clientMessageId: 'message-2', text: 'second, better' });
  await chat.send({ type: 'delete_queued_message', clientMessageId: 'message-3' });
  const gone = chat.send({ type: 'update_queued_message', clientMessageId: 'message-1', text: 'too late' });
  await expect(gone).rejects.toThrow('no longer in the queue');
  const conversation = await chat.idle();
  const spoken = texts(conversation).filter((text) => !text.includes('undefined'));
  expect(spoken).toEqual(['user: first', 'assistant: One.', 'user: second, better', 'assistant: Two.']);
  expect(chat.events.map(({ type }) => type).filter((type) => !/assistant|usage|tool/.test(type))).toEqual([
    ...['conversation_created', 'user_message', 'queued_message_updated', 'queued_message_deleted'],
    ...['done', 'user_message', 'done', 'idle'],
  ]);
  const records = chat.events.flatMap((event) => (event.type === 'user_message' ? event.messageId : []));
  expect(conversation.messages.filter(({ role }) => role === 'user').map(({ id }) => id)).toEqual(records);
});

test('stops a model that says more than can be stored', async () => {
  const alter: Answer['alter'] = (event) =>
    JSON.parse(JSON.stringify(event).replace('endless', 'x'.repeat(900_000)));
  const agent = await startWith(() => ({ ...uses('search_hosts', {}), text: 'endless', alter }));
  const { messages } = await (await agent.start(scope)).say('Go');
  expect(messages.at(-1)).toMatchObject({ role: 'error', content: 'The answer of the model is too long.' });
  const { length } = agent.service.requests;
  expect(length > 1 && length < 10).toBe(true);
});

test('goes back to an earlier message', async () => {
  const agent = await startWith(() => ({ text: `Answer ${agent.service.requests.length}.` }));
  const chat = await agent.start(scope);
  await chat.say('first');
  const { id: conversationId, messages } = await chat.say('second');
  const edit = {
    type: 'retry_from_message',
    text: 'second again',
    model: 'model-1',
    clientMessageId: 'edit',
  } as const;
  await expect(chat.send({ ...edit, conversationId, messageId: 'nowhere' })).rejects.toThrow('no longer in');
  const start = chat.events.length;
  await chat.send({ ...edit, conversationId, messageId: messages[2]?.id ?? '' });
  await expect.poll(() => chat.events.at(-1)?.type).toBe('idle');
  expect(chat.events[start]).toMatchObject({
    type: 'conversation_rewound',
    conversation: { messages: { length: 2 } },
  });
  const { conversation } = await chat.state();
  expect(texts(conversation)).toEqual([
    'user: first',
    'assistant: Answer 1.',
    'user: second again',
    'assistant: Answer 3.',
  ]);
});

test('is found and taken over by another page, in the middle of its work', async () => {
  const seen = Promise.withResolvers<void>();
  const agent = await startWith([
    { text: 'Half', holds: { after: 2, until: seen.promise }, ...question },
    { text: 'Whole.' },
    { text: 'Next.', delayMs: 3 },
  ]);
  const chat = await agent.start(scope);
  await chat.prompt('first');
  const waiting = [await chat.prompt('second')];
  chat.answer = undefined;
  // The page is gone.
  agent.engine.leaveSessions();
  const [live] = await agent.engine.listAI();
  expect(live).toMatchObject({ aiSessionId: chat.id, scopeKind: 'global', busy: true });
  const state = await chat.state();
  expect(state.queuedPrompts).toEqual([{ clientMessageId: 'message-2', text: 'second' }]);
  expect(state.conversation.messages.at(-1)?.id).toBe(state.streamingMessageId);
  seen.resolve();

  // The question waits for whoever comes.
  await chat.seen((event) => JSON.stringify(event).includes('awaiting_answer'));
  const open = (await chat.state()).conversation.messages.at(-1);
  expect(open).toMatchObject({ role: 'tool', toolExecution: { state: 'awaiting_answer' } });
  await chat.send({ type: 'question_answer', executionId: open?.id ?? '', answer: 'This', cancelled: false });
  await chat.seen((event) => event.type === 'user_message' && event.text === 'second');
  // Meant for the first one, which has just ended.
  await chat.send({ type: 'cancel', waiting });
  expect(texts(await chat.idle()).at(-1)).toBe('assistant: Next.');
});

test.each(['cancel', 'close'] as const)('ends at once with %s, wherever it is', async (how) => {
  const reads = ['a', 'b'].map((name) => ({
    name: 'web_fetch',
    arguments: { url: `http://${name}.example/` },
  }));
  const points: [Answer[], ready: (event: string) => boolean][] = [
    [[slow], (event) => event.includes('assistant_text')],
    [[question], (event) => event.includes('awaiting_answer')],
    [[{ status: 503, headers: { 'retry-after': '30' } }], (event) => event.includes('retrying')],
    [[{ calls: reads }], (event) => event.includes('awaiting_approval')],
  ];
  for (const [answers, ready] of points) {
    const agent = await startWith(() => answers.shift() ?? { text: 'Here.' });
    const chat = await agent.start(scope);
    chat.decide = () => null;
    const { send } = chat;
    const isReady = chat.seen((event) => ready(JSON.stringify(event)));
    // The question stays open.
    chat.answer = undefined;
    await chat.prompt('Go');
    await isReady;
    const start = performance.now();
    const heard = chat.events.length;
    if (how === 'close') {
      await agent.engine.closeAI(chat.id);
      await expect(send({ type: 'cancel' })).rejects.toThrow('not connected');
      await new Promise((resolve) => setTimeout(resolve, 50));
      expect(chat.events.length).toBe(heard);
      continue;
    }
    await send({ type: how });
    if (how === 'cancel') await expect.poll(() => chat.events.at(-1)?.type, { interval: 5 }).toBe('idle');
    expect(performance.now() - start).toBeLessThan(3000);
    const { messages } = await chat.say('Still there?');
    expect(messages.at(-1)?.content).toBe('Here.');
    // Also what had not begun yet tells what it was.
    expect(chat.runs()).not.toHaveProperty('web_fetch');
    expect(chat.events.filter(({ type }) => type === 'error')).toEqual([]);
  }
});

test('ends a turn that fails with the reason, and one that never ends with a question', async () => {
  const agent = await startWith(({ text }) => {
    if (text.includes('for ever')) return uses('update_tasks', { tasks: [] });
    return text.includes('in silence') ? { text: '' } : { status: 401, text: 'No such key: planted-api-key' };
  });
  const chat = await agent.start(scope, { settings: { maxIterations: 5 }, profile: { maxRetries: 0 } });
  const failed = await chat.say('Hi');
  expect(failed.messages.at(-1)).toMatchObject({ role: 'error', content: 'HTTP 401: No such key: ***' });
  expect(chat.events.slice(-2)).toMatchObject([
    { type: 'error', message: 'HTTP 401: No such key: ***' },
    { type: 'idle' },
  ]);
  const silent = await chat.say('Think in silence');
  expect(silent.messages.at(-1)).toMatchObject({ role: 'error', content: 'The model gave an empty answer.' });
  const stopped = await chat.say('Work for ever');
  expect(stopped.messages.at(-1)?.content).toContain('stopped after 5 steps');
  expect(agent.service.requests).toHaveLength(7);
});

test('ends a turn of calls by the hundred early', async () => {
  const call = { name: 'update_tasks', arguments: { tasks: [] } };
  const agent = await startWith(() => ({ calls: Array(100).fill(call) }));
  const chat = await agent.start(scope, { settings: { maxIterations: 10 } });
  expect((await chat.say('Go')).messages.at(-1)?.content).toContain('stopped after 10 steps');
  expect(agent.service.requests).toHaveLength(2);
});

test('folds a conversation that grows too long by itself', async () => {
  const words = 'word '.repeat(400);
  const agent = await startWith(({ text }) => {
    if (text.includes('You keep the memory')) return { text: 'So far: words.' };
    return text.length > 20_000 ? { status: 400, text: 'maximum context length exceeded' } : { text: words };
  });
  for (const contextWindow of [5000, 0]) {
    const chat = await agent.start(scope, { profile: { contextWindow } });
    for (let count = 0; count < 12; count++) await chat.say(`More words, ${count}`);
    const { conversation } = await chat.state();
    expect(chat.events.filter(({ type }) => type === 'error')).toEqual([]);
    expect(conversation.messages).toHaveLength(24);
    expect(conversation.compaction?.summary).toBe('So far: words.');
    expect(chat.executions()).toEqual([]);
  }
});

test('goes on when the service alone knows how much is too much, and long texts are the user’s own', async () => {
  const limit = 40_000;
  const refusal = { code: 'context_length_exceeded', message: 'Please adjust your input and try again.' };
  const inStream: Answer = {
    text: 'No',
    alter: ({ type }) =>
      type === 'response.output_item.added'
        ? { type: 'response.failed', response: { error: refusal } }
        : undefined,
  };
  const inStatus: Answer = { status: 500, text: 'the request exceeds the available context size' };
  for (const [apiType, tooLong] of [['openai_responses', inStream] as const, ['openai', inStatus] as const]) {
    const agent = await startWith(({ text }) => {
      if (text.length > limit) return tooLong;
      return { text: text.includes('You keep the memory') ? 'So far: a log.' : 'I see.' };
    });
    const chat = await agent.start(scope, { apiType, profile: { contextWindow: 1_000_000 } });
    const log = 'all is well here\n'.repeat(900);
    for (let count = 0; count < 4; count++) await chat.say(`Part ${count} of my log: ${log}`);
    // More than the model can ever take.
    await chat.say(`And all of it: ${log.repeat(5)} What is wrong?`);
    expect(agent.service.requests.at(-1)?.text).toContain('What is wrong?');

    // The user folds all of it at once.
    const { compaction, ...conversation } = (await chat.state()).conversation;
    expect(compaction?.summary).toBe('So far: a log.');
    const again = await agent.start(scope, { apiType, conversation });
    await again.send({ type: 'compact', executionId: 'compact:1' });
    await expect.poll(() => again.executions().at(-1)?.state).toBe('succeeded');
    const { messages } = await again.say('Thanks');
    expect(messages.filter(({ content }) => content === 'I see.')).toHaveLength(6);
    const events = [...chat.events, ...again.events];
    expect(events.filter(({ type }) => type === 'error' || type === 'retrying')).toEqual([]);
  }
});
