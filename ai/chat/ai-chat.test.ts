/*
 * Drives the chat from the user's question to the stored conversation, with lab terminals that run
 * the commands and a model service that answers from a script. The lab, the service, the settings
 * and the stored history are shared by the tests, while each test starts with an empty script and
 * a new conversation. A test fills the script, asks, waits for a state of the chat and compares
 * what is shown. Many close the chat and open another one in its place, which checks what was
 * stored or kept running meanwhile. What a test changes in the shared settings or the host can
 * reach the tests after it.
 */
import { spawnSync } from 'node:child_process';
import { setTimeout } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { stopAgents } from '#ai/agent/stop-agents.ts';
import { conversationsChanged } from '#ai/conversations/conversation-changes.ts';
import { getActiveAIConversation, listAIConversations } from '#ai/conversations/conversation-store.host.ts';
import { deleteAIConversation } from '#ai/conversations/delete-conversations.host.ts';
import { buildAIMentionMarkup } from '#ai/mentions/mention-links.ts';
import { readAISettings, saveAISettings } from '#ai/settings/ai-settings-store.host.ts';
import { createBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import { getAISettings } from '#ai/settings/stored-ai-settings.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import type { Host } from '#core/hosts/host.ts';
import { getHost, saveHost } from '#core/hosts/host-store.host.ts';
import { createSnippetGroup } from '#core/snippets/snippet-group-store.host.ts';
import { installBastions } from '#hosts/bastion.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { type Answer, type ModelRequest, type ModelService, startModelService } from '#lab/model-service.ts';
import { newBeginning, sharedStates } from '#platform/shared-state.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';
import { AIChat } from './ai-chat.ts';
import type { AIChatScope } from './chat-scope.ts';
import { collectPendingApprovals, getAIChatTitle, openApproval } from './chat-state.ts';
import type { AIChatMessage } from './timeline/chat-message.ts';
import { joinAnswers } from './timeline/join-answers.ts';

/**
 * Hoisted because vi.mock is moved above the imports, where an ordinary constant would not exist
 * yet. The flag is read at each call, so a test can switch it midway.
 */
const user = vi.hoisted(() => ({ isTyping: false }));
vi.mock('#ui/controls/steady-input.ts', async (original) => ({
  ...(await original<object>()),
  isTyping: () => user.isTyping,
}));
const host = vi.hoisted(() => ({ isAway: false }));
vi.mock('#platform/order.ts', async (original) => ({
  ...(await original<object>()),
  // The flag is checked when the wrapped function is called, not when it is wrapped. While the
  // host is away, a call rejects before it reaches the real function.
  order:
    (call: (...given: unknown[]) => unknown) =>
    async (...given: unknown[]) => {
      if (host.isAway) throw new Error('order lapsed');
      return call(...given);
    },
}));
// Keeps the real functions but makes spies of them, so that one test can replace a single read of
// the settings.
vi.mock('#ai/settings/ai-settings-store.host.ts', { spy: true });

describe.runIf(labWorksHere)('a chat', () => {
  let lab: LabSessions;
  let service: ModelService;
  // Used up from the front, one for each request, so their order has to match the order in which
  // the model is asked. A function can look at the request or hold the answer back. Once the list
  // is empty, the answer is 'Nothing to say.'
  let answers: (Answer | ((request: ModelRequest) => Answer | Promise<Answer>))[];
  let terminal: AIChatScope & { kind: 'terminal' };
  // Belongs to the chat of the moment. A test that swaps the chat has to swap this too, as
  // afterEach closes only the last one.
  let close: () => void;
  let chat: AIChat;

  beforeAll(async () => {
    for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    lab = await startLabSessions();
    // Looks the list up at each request, so a test may assign a new one while the service is
    // running.
    service = await startModelService(async (request) => {
      const answer = answers.shift();
      return (typeof answer === 'function' ? await answer(request) : answer) ?? { text: 'Nothing to say.' };
    });
    const settings = await getAISettings();
    // The key comes back in the authorization header of the requests, by which a later test tells
    // the old agent from the new one.
    const profile = {
      ...createBuiltinProfile('custom', 'mine'),
      apiKey: 'key-1',
      baseUrl: `${service.url}/v1`,
    };
    await saveAISettings({
      ...settings,
      enabled: true,
      disclaimerAccepted: true,
      builtin: {
        activeProfileId: 'mine',
        profiles: [{ ...profile, apiType: 'openai', model: 'model-1', models: ['model-1', 'model-2'] }],
      },
    });
    // This one terminal serves all the tests; those that need to lose a terminal connect their
    // own.
    const id = await lab.connect({ name: 'web-1' });
    terminal = scopeOf(id);
  });
  beforeEach(async () => {
    answers = [];
    open(terminal);
    await until(({ loading }) => !loading);
    // Opening takes up the conversation that the host had last, which may be the one of the test
    // before. It has to be loaded before a new one is begun.
    await chat.beginNew();
    await until(({ messages, loading }) => !loading && messages.length === 0);
  });
  afterEach(() => close());
  afterAll(async () => {
    await lab.close();
    await service.close();
  });

  // The ids are read once, so the session must be connected by then. Output and resuming go
  // through the lab's own id each time.
  function scopeOf(id: string): AIChatScope & { kind: 'terminal' } {
    const { nativeSessionId, hostId } = lab.manager.getSession(id) ?? {};
    return {
      kind: 'terminal',
      nativeSessionId: nativeSessionId ?? '',
      hostId: hostId ?? '',
      getRecentOutput: (lines) => lab.terminals.readRecent(id, lines),
      resume: () => void lab.manager.resume(id),
    };
  }
  // Does not close the chat it replaces. A test calls close first, or keeps the old pair when two
  // chats are to live side by side.
  function open(scope: AIChatScope): void {
    chat = new AIChat(scope);
    close = chat.open();
  }
  // Looks at the state every 10 ms and fails after 10 seconds.
  const until = (fulfils: (state: ReturnType<AIChat['get']>) => unknown) =>
    vi.waitFor(() => expect(fulfils(chat.get())).toBeTruthy(), { timeout: 10_000, interval: 10 });
  // A chat that has not begun to work is idle too, so this belongs after an awaited question.
  const idle = () => until(({ busy }) => !busy);
  // Resolves without waiting for the answer, so several calls in a row build up a queue.
  async function ask(text: string): Promise<void> {
    chat.write({ text, mentions: [] });
    await chat.submit();
  }
  // Appears as two rows, one for the text and one for the command: 'I look.' and then, for
  // instance, 'succeeded'.
  const runs = (command: string): Answer => ({
    reasoning: 'Hm.',
    text: 'I look.',
    calls: [{ name: 'terminal_execute', arguments: { command } }],
  });
  /** Goes on until it is stopped. */
  const endless: Answer = { text: 'A long answer', breaks: { after: 2, how: 'stall' } };
  /** What the user sees, without the ids and times that differ between a live message and a stored one. */
  const shown = ({ messages } = chat.get()) =>
    messages.map(({ id: _id, createdAt: _at, ...message }: AIChatMessage) => message);
  // One word or line for each row: the state of a tool run, or else the first 40 characters of the
  // text.
  const words = () =>
    chat.get().messages.map(({ content, execution }) => execution?.state ?? content.slice(0, 40));

  // The first question uses up five answers: two commands, a question to the user, a 503 that is
  // tried again, and the closing text. The second question gets the 401. The 503 leaves no row
  // behind, whereas the 401 ends as a row with its message.
  test('shows after a reload what it has shown live', async () => {
    answers = [
      runs('uptime'),
      {
        reasoning: 'Only a thought.',
        calls: [{ name: 'terminal_execute', arguments: { command: 'reboot' } }],
      },
      { calls: [{ name: 'ask_user_question', arguments: { question: 'Which?', options: ['A', 'B'] } }] },
      { status: 503, text: 'Busy', headers: { 'retry-after': '0.05' } },
      { reasoning: 'Done.', text: ' All **well**.\n' },
      { status: 401, text: 'Who are you?' },
    ];
    // The uptime has run without asking; only the reboot waits for a decision.
    await ask('Look at it');
    await until(({ approvalId }) => approvalId);
    expect(collectPendingApprovals(chat.get())[0]).toMatchObject({
      arguments: { command: 'reboot', hostName: 'web-1' },
    });
    // A refusal does not end the turn. The model learns of it and goes on, here with a question of
    // its own.
    await chat.decide(openApproval(chat.get()) as ToolExecution, false);
    await until(({ messages }) => messages.at(-1)?.execution?.state === 'awaiting_answer');
    expect(await chat.answerQuestion(chat.get().messages.at(-1)?.id ?? '', 'B')).toBe(true);
    await idle();
    await ask('And now?');
    await idle();
    const live = shown();
    expect(words()).toEqual([
      'Look at it',
      'I look.',
      'succeeded',
      '',
      'rejected',
      'succeeded',
      ' All **well**.\n',
      'And now?',
      expect.stringContaining('Who are you?'),
    ]);
    // Row 6 is the text with 'well'. That it is the first one marked shows that neither 'I look.'
    // nor the row with only a thought counts as a final answer.
    expect(live.map(({ finalAnswer }) => finalAnswer ?? false).indexOf(true)).toBe(6);

    close();
    await lab.changePage();
    open(terminal);
    await until(({ loading }) => !loading);
    expect(shown()).toEqual(live);
    expect(chat.get().usage).toMatchObject({ context: { totalTokens: expect.any(Number) } });
    expect(getAIChatTitle(chat.get())).toBe('Look at it');
  });

  // The cut answer and its continuation are two messages in the state; joinAnswers makes one row
  // of them, at index 1 after the question. The texts are joined with nothing between, so the line
  // break and the space at the seam must both survive, while the thoughts are set apart by an
  // empty line.
  test('shows an answer that broke off and went on as it was, also after a reload', async () => {
    answers = [
      { reasoning: 'One.', text: 'The first half and \n', delayMs: 5, breaks: { after: 5, how: 'cut' } },
      { reasoning: 'Two.', text: ' the second half.' },
    ];
    await ask('Both');
    await idle();
    const whole = () => joinAnswers(shown() as AIChatMessage[])[1];
    const live = whole();
    expect(live).toMatchObject({
      content: 'The first half and \n the second half.',
      finalAnswer: true,
    });
    expect(live?.reasoningText).toBe('One.\n\nTwo.');
    close();
    await lab.changePage();
    open(terminal);
    await until(({ loading }) => !loading);
    expect(whole()).toEqual(live);
  });

  test('goes on without a page, which finds it in mid-answer and misses nothing', async () => {
    // Twenty times 27 characters less the last space, 539 in all: long enough for the page to
    // change in the middle.
    const letters = 'abcdefghijklmnopqrstuvwxyz '.repeat(20).trim();
    const seen = Promise.withResolvers<void>();
    // The rest of the answer is held back until the test has seen the new page take over, so it
    // cannot end too early.
    const holds = { after: 75, until: seen.promise };
    answers = [{ reasoning: 'I think so.', text: letters, delayMs: 15, holds }, { text: 'Second.' }];
    await ask('Write');
    await ask('Again');
    await until(({ messages }) => (messages.at(-1)?.content.length ?? 0) > 20);
    close();
    await lab.changePage();
    // Events come before the state and overtake it.
    const engine = getVelmoraNativeModule();
    // The real function is taken out before the spy replaces it, as the mock would otherwise call
    // itself.
    const { takeOverAI } = engine;
    const slowly = vi.spyOn(engine, 'takeOverAI').mockImplementation(async (id) => {
      // The first pause lets events arrive before the state is read, the second one while it is on
      // its way, so the state is already old when the chat gets it.
      await setTimeout(100);
      const state = await takeOverAI(id);
      await setTimeout(100);
      return state;
    });
    open(terminal);
    await vi.waitFor(() => expect(slowly).toHaveBeenCalled());
    // As when a title changes.
    conversationsChanged.emit();
    await until(({ messages }) => messages.at(-1)?.streaming);
    slowly.mockRestore();
    chat.write({ text: 'Next', mentions: [] });
    expect(chat.get()).toMatchObject({ busy: true, queue: [{ content: 'Again', status: 'queued' }] });
    seen.resolve();
    await until(({ queue }) => queue.length === 0);
    await idle();
    expect(words()).toEqual(['Write', letters.slice(0, 40), 'Again', 'Second.']);
    // Compares the whole text, which would show a piece that was lost or added twice while the
    // page changed.
    expect(chat.get().messages[1]).toMatchObject({ content: letters, reasoningText: 'I think so.' });

    answers = [{ text: 'Nobody looks.', delayMs: 20 }];
    await ask('Once more');
    close();
    // Read from the store directly, since no chat is open that could have written the end of the
    // answer.
    const stored = async () =>
      (
        await getActiveAIConversation({ scopeType: 'terminal', scopeTargetId: terminal.hostId })
      )?.conversation.messages.at(-1)?.content;
    await vi.waitFor(async () => expect(await stored()).toBe('Nobody looks.'), 5000);
  });

  test('lets questions wait, change and go, and stops a turn', async () => {
    answers = [endless, ({ text }) => ({ text: text.includes('changed') ? 'Yes' : 'No' })];
    await ask('First');
    await ask('Second');
    await ask('Third');
    // The first question may still be in the queue or may have left it already. In both cases the
    // second and third are picked out.
    const [, second, third] = chat.get().queue.length === 3 ? chat.get().queue : [null, ...chat.get().queue];
    chat.write({ text: 'half written', mentions: [] });
    // Editing puts the half-written draft aside, and submitting the change brings it back.
    chat.edit(second as AIChatMessage);
    chat.write({ text: 'Second, changed', mentions: [] });
    await chat.submit();
    expect(chat.get().draft.text).toBe('half written');
    await chat.deleteQueued(third as AIChatMessage);
    expect(chat.get().queue.map(({ content }) => content)).toEqual(['Second, changed']);
    await until(({ messages }) => messages.at(-1)?.streaming);
    // Ends only the stalled turn. The queue goes on, and 'Yes' proves that the model got the
    // changed wording.
    await chat.cancel();
    await until(({ messages }) => messages.at(-1)?.content === 'Yes');
    await idle();
    expect(words()[2]).toBe('Second, changed');
    await expect(chat.deleteQueued(third as AIChatMessage)).rejects.toThrow('no longer in the queue');

    answers = [{ text: 'Another answer' }];
    // Editing a message already sent starts over from there: the rows after it go, while the
    // former conversation stays in the history, as its preview 'Yes' shows below.
    chat.edit(chat.get().messages[0] as AIChatMessage);
    chat.write({ text: 'First, again', mentions: [] });
    // As on a phone that drops the page.
    close();
    open(terminal);
    await until(({ loading }) => !loading);
    // Stopped before it has left.
    await Promise.all([chat.submit(), chat.cancel()]);
    // The stopped question is back in the draft and still edits the first message, so the next
    // submit replaces that message and adds no new one.
    expect(chat.get()).toMatchObject({ busy: false, draft: { text: 'First, again' } });
    await chat.submit();
    await idle();
    expect(words()).toEqual(['First, again', 'Another answer']);
    expect(chat.get()).toMatchObject({ editing: null, draft: { text: 'half written' } });
    const history = await listAIConversations({ scopeType: 'terminal', scopeTargetId: terminal.hostId });
    expect(history.map(({ preview }) => preview).slice(0, 2)).toEqual(['Another answer', 'Yes']);

    // As when the assistant is switched off.
    answers = [{ text: 'Never said', breaks: { after: 0, how: 'stall' } }];
    // 'Third' is taken up and stalls before its first word; the other two wait in the queue.
    await Promise.all(['Third', 'Fourth', 'Fifth'].map(ask));
    chat.write({ text: 'half written', mentions: [] });
    chat.edit(chat.get().queue.find(({ content }) => content === 'Fourth') as AIChatMessage);
    chat.write({ text: 'Fourth, changed', mentions: [] });
    await stopAgents();
    await idle();
    // The question that had begun keeps its row. What waited returns to the draft in the order of
    // the queue, the edited wording in its place, and the unfinished draft comes last.
    expect(words().slice(2)).toEqual(['Third']);
    expect(chat.get()).toMatchObject({
      editing: null,
      draft: { text: 'Fourth, changed\nFifth\nhalf written' },
    });
  });

  test('gives a question back that has not reached the host in time, and never asks it later', async () => {
    const asked = service.requests.length;
    const back = Promise.withResolvers<void>();
    // Holds the next read of the settings until the test lets it go, by which time the question
    // has been given back.
    vi.mocked(readAISettings).mockImplementationOnce(() => back.promise.then(getAISettings));
    host.isAway = true;
    await ask('Restart it');
    expect(chat.get()).toMatchObject({ busy: false, draft: { text: 'Restart it' } });
    host.isAway = false;
    back.resolve();
    // Leaves time for a late request to show itself; the count must still be the one from before.
    await setTimeout(300);
    expect(service.requests).toHaveLength(asked);
  });

  test('stops what was on its way to the agent, whatever arrived with the stop', async () => {
    const engine = getVelmoraNativeModule();
    const first = Promise.withResolvers<Answer>();
    answers = [() => first.promise, endless];
    await ask('First');
    await until(({ messages }) => messages.length === 1);
    // Sent while the agent was at work, it meets it at rest.
    const { sendAI, takeOverAI } = engine;
    // Sent while the first answer is pending, the second question arrives 300 ms later, after the
    // agent has finished.
    const slowly = vi.spyOn(engine, 'sendAI').mockImplementationOnce(async (id, command) => {
      await setTimeout(300);
      await sendAI(id, command);
    });
    const asking = ask('Second');
    await vi.waitFor(() => expect(slowly).toHaveBeenCalled());
    first.resolve({ text: 'Done.' });
    // The first answer is complete and the second question is still under way. The chat has to
    // stay busy in this gap, or there would be nothing to stop.
    await until(({ messages, queue }) => messages.at(-1)?.finalAnswer && !queue[0]?.status);
    expect(chat.get()).toMatchObject({ busy: true, queue: [{ content: 'Second' }] });
    chat.write({ text: 'half written', mentions: [] });
    await asking;
    await until(({ messages }) => messages.at(-1)?.streaming);
    await chat.cancel();
    await idle();
    // The request to the model itself must be broken off, not just its display.
    await vi.waitFor(() => expect(service.requests.at(-1)?.aborted).toBe(true));

    // The earlier conversation is still being kept when both are there.
    const requests = service.requests.length;
    const keeping = vi.spyOn(engine, 'takeOverAI').mockImplementationOnce(async (id) => {
      await setTimeout(100);
      return takeOverAI(id);
    });
    chat.edit(chat.get().messages[0] as AIChatMessage);
    chat.write({ text: 'First, again', mentions: [] });
    answers = [runs('uptime'), runs('uptime')];
    const askingAgain = chat.submit();
    await vi.waitFor(() => expect(keeping).toHaveBeenCalled());
    await Promise.all([askingAgain, chat.cancel()]);
    await idle();
    await setTimeout(300);
    // One request may have left before the stop. Two commands are in the script, so a turn that
    // was not stopped would ask at least once more after the first uptime.
    expect(service.requests.length).toBeLessThan(requests + 2);
    expect(words()).toEqual(['First, again']);

    // As when the user comes back to this window from another one.
    answers = [endless];
    await ask('Third');
    await until(({ messages }) => messages.at(-1)?.streaming);
    // Replaces only the fields of a new beginning and keeps the other shared states. The stop must
    // still reach the agent.
    sharedStates.set({ ...sharedStates.get(), ...newBeginning() });
    await chat.cancel();
    await idle();
    await vi.waitFor(() => expect(service.requests.at(-1)?.aborted).toBe(true));
  });

  test('gives back what could not be sent', async () => {
    const settings = await getAISettings();
    // The question is refused before it gets into the queue, so its text goes back into the draft
    // together with the reason, and outlives a reopening.
    await saveAISettings({ ...settings, enabled: false });
    await ask('Lost?');
    expect(chat.get()).toMatchObject({
      busy: false,
      queue: [],
      draft: { text: 'Lost?' },
      error: 'Enable AI assistant in AI settings first.',
    });
    await saveAISettings(settings);
    close();
    open(terminal);
    await until(({ loading }) => !loading);
    expect(chat.get().draft.text).toBe('Lost?');

    answers = [{ text: 'Asked.', breaks: { after: 1, how: 'stall' } }];
    for (const text of ['Asked', 'Second', 'Third']) await ask(text);
    await until(({ messages }) => messages.length === 1);
    chat.write({ text: 'half written', mentions: [] });
    // As when the host ends, and another one has begun.
    const engine = getVelmoraNativeModule();
    // Ends the agents behind the chat's back. The question that had begun stays as a row without
    // an answer; the waiting ones move into the draft ahead of what was being written.
    for (const { aiSessionId } of await engine.listAI()) await engine.closeAI(aiSessionId);
    sharedStates.set({ ...sharedStates.get(), ...newBeginning() });
    await until(({ busy }) => !busy);
    expect(chat.get()).toMatchObject({ queue: [], draft: { text: 'Second\nThird\nhalf written' } });
    expect(words()).toEqual(['Asked']);
  });

  test('shows at once that it waits for an approval, but asks nobody who is writing', async () => {
    user.isTyping = true;
    answers = [runs('touch /tmp/a')];
    await ask('Do it');
    await until((state) => collectPendingApprovals(state).length);
    // The approval is already among the pending ones, but approvalId, which opens it, has to stay
    // unset as long as the user types.
    await setTimeout(300);
    expect(chat.get().approvalId).toBeFalsy();
    user.isTyping = false;
    await until(({ approvalId }) => approvalId);
    await chat.decide(openApproval(chat.get()) as ToolExecution, false);
    await idle();
  });

  test('takes another agent when the settings have changed, and no other time', async () => {
    // The headers of the last two requests, to see with which key each was sent.
    const keys = () => service.requests.slice(-2).map(({ headers }) => headers.authorization);
    answers = [runs('touch /tmp/a'), { text: 'Done.' }, runs('touch /tmp/a'), { text: 'Done again.' }];
    await ask('Do it');
    await until(({ approvalId }) => approvalId);
    // The last argument makes the permission last: the same command later runs without asking. If
    // it asked again, the chat would stay busy and the wait below would time out.
    await chat.decide(openApproval(chat.get()) as ToolExecution, true, true);
    await idle();
    // A change elsewhere in the library must not cost the agent the permission it was given.
    await createSnippetGroup('Unrelated');
    await ask('Again');
    await idle();
    expect(words().at(-1)).toBe('Done again.');

    const settings = await getAISettings();
    const [first, ...rest] = settings.builtin.profiles.toSorted((a) => (a.id === 'mine' ? -1 : 1));
    await saveAISettings({
      ...settings,
      builtin: { ...settings.builtin, profiles: [{ ...first, apiKey: 'key-2' } as never, ...rest] },
    });
    await ask('With the new key');
    await idle();
    expect(keys()).toEqual(['Bearer key-1', 'Bearer key-2']);
    // The new agent has been given the earlier conversation, as its request contains the last
    // answer of the old one.
    expect(service.requests.at(-1)?.text).toContain('Done again.');
  });

  test('works as the user wants it now, whatever he wanted when he sent his question', async () => {
    const answer = Promise.withResolvers<Answer>();
    answers = [() => answer.promise];
    await ask('Look');
    // Hides the flag of the same name within this test. The host is saved after the question is
    // sent but before the model answers.
    const host = (await getHost(terminal.hostId)) as Host;
    await saveHost({ ...host, aiCommandPolicy: 'always', environment: { PLACE: 'Lab' } });
    answer.resolve(runs('echo "at $PLACE"'));
    // An echo waits for approval only because of the policy just saved, and the output shows that
    // the new environment was used as well.
    await until(({ approvalId }) => approvalId);
    await chat.decide(openApproval(chat.get()) as ToolExecution, true);
    await idle();
    // The last row is the default answer, since the script is used up; the command stands before
    // it.
    expect(chat.get().messages.at(-2)?.execution?.result?.output).toContain('at Lab');
    // The host is shared with the other tests, so its policy and environment are put back.
    await saveHost({ ...host, aiCommandPolicy: 'default', environment: {} });
  });

  test('has no part in a deleted conversation, and leaves nothing running', async () => {
    // The process id makes the command line unique, so that a sleep from another run is not taken
    // for this one.
    const sleep = `sleep 998.${process.pid}`;
    answers = [runs(`touch begun; ${sleep}`)];
    await ask('Go');
    await until(({ approvalId }) => approvalId);
    await chat.decide(openApproval(chat.get()) as ToolExecution, true);
    // With these options pgrep compares the whole command line exactly, and status 0 means that it
    // found one.
    const isRunning = () => spawnSync('pgrep', ['-fx', sleep]).status === 0;
    await vi.waitFor(() => expect(isRunning()).toBe(true), 10_000);
    await deleteAIConversation(chat.get().conversationId ?? '');
    // Checked without waiting: by the time the deletion resolves, the command must have ended.
    expect(isRunning()).toBe(false);
    await until(({ messages, busy }) => !busy && messages.length === 0);

    answers = [endless];
    await ask('Go');
    await until(({ messages }) => messages.at(-1)?.streaming);
    await deleteAIConversation(chat.get().conversationId ?? '');
    await until(({ messages, busy }) => !busy && messages.length === 0);
    // Gives a late save the time to bring the conversation back, which must not happen.
    await setTimeout(300);
    const left = await listAIConversations({ scopeType: 'terminal', scopeTargetId: terminal.hostId });
    expect(left.map(({ title }) => title)).not.toContain('Go');
  });

  test('two terminals of a host never work on one conversation at once', async () => {
    const id = await lab.connect();
    // Another session, but with the host of the first one, so both look for their conversation in
    // the same place.
    const other = { ...scopeOf(id), hostId: terminal.hostId };
    /** The next terminal reads what the host has stored by then. */
    const isStored = (end: object) =>
      vi.waitFor(async () => {
        const stored = await getActiveAIConversation({
          scopeType: 'terminal',
          scopeTargetId: terminal.hostId,
        });
        expect(stored?.conversation.messages.at(-1)).toMatchObject(end);
      });
    const rest = Promise.withResolvers<void>();
    // The first answer stops midway until the test lets it go on, which keeps the first terminal
    // at work all the while.
    answers = [{ text: 'Slow answer here', holds: { after: 2, until: rest.promise } }, { text: 'Other' }];
    await ask('First terminal');
    await until(({ messages }) => messages.at(-1)?.streaming);
    // Both are kept together, so that the test can return to the first chat after opening the
    // second.
    const [first, closeFirst] = [chat, close];
    open(other);
    await until(({ loading }) => !loading);
    // The conversation of the host is taken, so the second terminal starts with an empty one.
    expect(chat.get().messages).toEqual([]);
    await ask('Second terminal');
    const isOther = expect.objectContaining({ preview: 'Other' });
    await vi.waitFor(async () => expect(await listAIConversations()).toContainEqual(isOther));
    close();
    open(other);
    await until(({ loading }) => !loading);
    // After reopening, the second terminal has its own conversation again, though the first is
    // still busy with the other.
    expect([first.get().busy, ...words()]).toEqual([true, 'Second terminal', 'Other']);
    close();
    [chat, close] = [first, closeFirst];
    rest.resolve();
    await idle();
    expect(words()).toEqual(['First terminal', 'Slow answer here']);
    await isStored({ content: 'Slow answer here' });

    // Once it is free, the other terminal goes on with it, and the first one learns of it.
    open(other);
    await until(({ messages }) => messages.length === 2);
    await ask('Go on');
    // The script is empty by now, so the default answer ends the turn.
    await isStored({ content: 'Nothing to say.' });
    close();
    [chat, close] = [first, closeFirst];
    // Two rows from before and two that the other terminal has added make four.
    await chat.refresh();
    expect(words()).toHaveLength(4);

    // What waits beside a terminal ends with it, and the next one goes on from there.
    close();
    open(other);
    await until(({ messages }) => messages.length === 4);
    answers = [runs('touch /tmp/b')];
    await ask('Touch');
    await until(({ approvalId }) => approvalId);
    close();
    // The approval is still open when the terminal goes. It is stored as cancelled, and the next
    // terminal finds it so.
    await lab.manager.destroy(id);
    await isStored({ toolExecution: { state: 'cancelled' } });
    open(terminal);
    await until(({ messages }) => messages.at(-1)?.execution?.state === 'cancelled');
  });

  test('goes on when the server ends the shell of its terminal', async () => {
    const id = await lab.connect();
    // Hides the helper of the same name, which is why this test waits for busy itself.
    const idle = { ...scopeOf(id), hostId: terminal.hostId };
    close();
    open(idle);
    await until(({ loading }) => !loading);
    answers = [runs('touch ~/first'), runs('uname'), { text: 'Both done.' }];
    await ask('Touch it');
    await until(({ approvalId }) => approvalId);
    // TMOUT makes an interactive shell end after that many idle seconds; the carriage return
    // enters the line.
    await lab.manager.write(id, 'TMOUT=4\r');
    await lab.until(id, ({ closeReason }) => closeReason === 'turned-away');
    // The terminal connects again by itself here because the agent is at work. The command that
    // was waiting then runs in the new shell.
    await lab.until(id, ({ status }) => status === 'connected');
    const run = openApproval(chat.get());
    if (run) await chat.decide(run, true);
    await until(({ busy }) => !busy);
    expect(words()).toEqual(['Touch it', 'I look.', 'succeeded', 'I look.', 'succeeded', 'Both done.']);

    // At rest it leaves the terminal as it is, until it is asked again.
    await lab.manager.write(id, 'TMOUT=4\r');
    await lab.until(id, ({ closeReason }) => closeReason === 'turned-away');
    // The shell has ended and no one brings it back at first; the new question does, and its
    // command succeeds.
    answers = [runs('uname'), { text: 'Still Linux.' }];
    await ask('And now?');
    await until(({ busy }) => !busy);
    expect(words().slice(-2)).toEqual(['succeeded', 'Still Linux.']);

    answers = [{ text: 'Never whole', breaks: { after: 1, how: 'stall' } }];
    for (const text of ['Asked', 'Waits']) await ask(text);
    // Unlike an ended shell, a destroyed terminal ends the turn for good, and the waiting question
    // returns to the draft.
    await lab.manager.destroy(id);
    await until(({ busy }) => !busy);
    expect(chat.get()).toMatchObject({ queue: [], draft: { text: 'Waits' } });
  });

  test('works on mentioned hosts, and takes a conversation of a terminal over', async () => {
    answers = [{ text: 'From the terminal.' }];
    await ask('Hello');
    await idle();
    // Makes the conversation available to the chat about the whole library, which opens below with
    // both of its messages.
    await chat.continueInConsole();
    close();
    // A bastion that is down leaves the saved hosts.
    installBastions(async () => Promise.reject(new Error('The bastion is down.')));
    open({ kind: 'global' });
    await until(({ messages }) => messages.length === 2);
    const host = { type: 'host', source: 'local', id: terminal.hostId, name: 'web-1' } as const;
    answers = [
      {
        calls: [{ name: 'terminal_execute', arguments: { hostId: terminal.hostId, command: 'uname' } }],
      },
      { text: 'It says Linux.' },
    ];
    // The row shows the name as it was typed, whereas sourceContent carries the markup with the
    // host's identity. The command names its host too, as this chat has no terminal of its own.
    chat.write({ text: 'What does @web-1 say?', mentions: [host] });
    await chat.submit();
    await idle();
    expect(chat.get().messages[2]).toMatchObject({
      content: 'What does @web-1 say?',
      sourceContent: `What does ${buildAIMentionMarkup(host)} say?`,
    });
    expect(chat.get().messages[3]?.execution?.result?.output).toContain('Linux');
    expect(words().at(-1)).toBe('It says Linux.');
    expect(chat.get().contextError).toContain('The bastion is down.');
  });
});
