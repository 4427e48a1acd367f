/*
 * Runs one chat of the assistant, beside a terminal or over a library of hosts. Prompts land in a
 * queue, and workOff takes them one at a time through takeUp, which adds the message to the
 * conversation and hands the turn to runTurn. What happens reaches the listener through tell,
 * which numbers the events. The controller in work marks the chat as busy and is what cancel
 * aborts, while ended spans the whole session and is aborted by close. After the last answer,
 * followLeft looks after commands that still run.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type {
  AgentCommand,
  AgentProfile,
  AgentSessionState,
  AgentStartRequest,
  AIGlobalHost,
  AssistantWishes,
  LiveAgentSession,
  Prompt,
} from '#contract/ssh/agent.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';
import type { ToolExecution, ToolExecutionState } from '#contract/ssh/agent-tools.ts';
import type { Sessions } from '#modules/velmora-ssh/session.ts';
import { createTools } from './agent-tools.ts';
import { always, attemptId, createApprovals } from './approval/approvals.ts';
import { createHearsay } from './approval/hearsay.ts';
import { compactByUser } from './compact-by-user.ts';
import { commandIdOf, createConversation } from './conversation/conversation.ts';
import { countTokens } from './conversation/count-tokens.ts';
import { promptWords } from './conversation/prompt-words.ts';
import { takeUpConversation } from './conversation/take-up-conversation.ts';
import type { FindLogin } from './hosts/connect-host.ts';
import { createGlobalHosts } from './hosts/global-hosts.ts';
import { createTerminalHosts } from './hosts/terminal-host.ts';
import type { ToolDescription } from './model/protocol.ts';
import { createProfiles } from './profiles.ts';
import { runTurn } from './run-turn.ts';
import { systemPrompt } from './system-prompt.ts';
import { attend, endCommand } from './tools/allowed-command.ts';
import { askUserQuestion } from './tools/ask-user-question.ts';
import { clip } from './tools/clipped-text.ts';
import { hideSecrets } from './tools/hide-secrets.ts';
import { longLooks } from './tools/looks.ts';
import { type Outcome, Stopped } from './tools/tool.ts';
import type { Network } from './web/fetch-page.ts';

/** One chat of the assistant. It lives until it is closed, whether a page listens or not. */
export interface AgentSession {
  describe(): LiveAgentSession;
  state(): AgentSessionState;
  /** Resolves when the command is taken. */
  send(command: AgentCommand): void | Promise<void>;
  close(): void;
}

/** For a terminal's host, or the whole library. Null: nothing is known but the question's own policy. */
export type FindWishes = (hostId: string | null) => Promise<AssistantWishes | null>;

export interface AgentSurroundings {
  sessions: Sessions;
  findLogin: FindLogin;
  findWishes: FindWishes;
  network: Network;
  emit(event: AgentEvent, number: number): void;
  /** The terminal has its next connection. */
  onMoved(): void;
}

const limitTexts = {
  'en-US': (count: number) =>
    `I have stopped after ${count} steps, the limit in the settings. Shall I go on?`,
  'zh-CN': (count: number) => `已达到设置中的 ${count} 轮上限，我先停下来。要继续吗？`,
};

/** Until somebody looks first whether a command has ended that goes on after the answer. */
const firstLookMs = 4000;

export function createAgentSession(
  id: string,
  request: AgentStartRequest,
  { sessions, findLogin, findWishes, network, emit, onMoved }: AgentSurroundings,
): AgentSession {
  const { settings } = request;
  const terminal = request.scopeKind === 'terminal' ? sessions.find(request.terminalSessionId) : null;
  const globalHosts = request.scopeKind === 'global' ? byId(request.globalHosts) : null;
  // Asked anew at each call, as nothing is kept here. The host id is null for a global chat and
  // for a terminal without a scopeTargetId.
  const wishes = () => findWishes(terminal && (request.scopeTargetId ?? null));
  const ended = new AbortController();
  const terminalHosts =
    terminal &&
    createTerminalHosts(terminal, {
      hostId: request.scopeTargetId ?? '',
      findEnvironment: async () => (await wishes())?.environment ?? {},
      onMoved,
      onClosed() {
        // There is nothing left to work on, and nowhere to answer.
        for (const { clientMessageId } of queue.splice(0))
          tell({ type: 'queued_message_deleted', clientMessageId });
        // The queue had to be emptied first: cancel aborts the prompt at work and nothing else, so
        // workOff would go on with the next one.
        commands.cancel({ type: 'cancel' });
      },
    });
  const hosts = terminalHosts ?? createGlobalHosts(globalHosts ?? new Map(), findLogin);
  const isRestricted = terminal?.connection?.isRestricted ?? false;
  // No connection leaves no tools for the host, a restricted one leaves the shell, and anything
  // else, a global chat included, gets all. It is settled once, at the start.
  const access = terminal && !terminal.connection ? 'none' : isRestricted ? 'shell' : 'all';
  const tools = createTools({ settings, globalHosts, access, network, ended: ended.signal });
  const descriptions: ToolDescription[] = [...tools.values(), askUserQuestion].map(
    ({ name, description, parameters }) => ({ name, description, parameters }),
  );
  const system = systemPrompt(request, isRestricted);
  const fixed = { system: countTokens(system), tools: countTokens(JSON.stringify(descriptions)) };
  const profiles = createProfiles(settings);

  const approvals = createApprovals();
  const conversation = createConversation(takeUpConversation(request));
  const hearsay = createHearsay(conversation.record, hosts);
  let isAnnounced = request.initialConversation !== null;
  let queue: Prompt[] = [];
  // Null while nothing is at work. Whoever set it compares it with his own controller after
  // waiting, since close may have cleared it meanwhile.
  let work: AbortController | null = null;
  /** The last question that had its turn. */
  let asked = '';
  let streamingMessageId: string | undefined;
  let lastEvent = 0;
  let lastTurn = 0;

  /** What ends only after the session was closed is not heard any more. */
  const tell = (event: AgentEvent) => {
    if (!ended.signal.aborted) emit(event, ++lastEvent);
  };

  async function workOff(): Promise<void> {
    // One loop at a time: a running one picks up what is queued meanwhile. Nothing is awaited
    // between clearing work and setting it for the next prompt, so no second loop slips in.
    if (work) return;
    for (let prompt = queue.shift(); prompt; prompt = queue.shift()) {
      const controller = new AbortController();
      work = controller;
      asked = prompt.clientMessageId;
      lastTurn++;
      await takeUp(prompt, controller.signal).catch((error: Error) => {
        // A turn that was stopped is no error. Another failure is told, and the loop goes on with
        // the next prompt.
        if (controller.signal.aborted) return;
        conversation.addError(error.message);
        tell({ type: 'error', message: error.message });
      });
      // Closed meanwhile.
      if (work !== controller) return;
      work = null;
    }
    tell({ type: 'idle' });
    followLeft().catch(() => {});
  }

  /** What goes on after the answer ends some time. To ask takes a connection: so the longer it runs, the rarer. */
  async function followLeft(): Promise<void> {
    // A later turn raises lastTurn, which is how an older follower learns to give up. Otherwise
    // two would ask after the same runs.
    const turn = lastTurn;
    // The first look comes after a pause of 4 seconds, the next after 5.2, then 6.76, and so on
    // until no run is left.
    for (let pause = firstLookMs; conversation.leftRuns().length; pause *= 1.3) {
      // Closing the session rejects this wait and so ends the loop. With ref false the timer does
      // not keep the process alive.
      await wait(pause, undefined, { signal: ended.signal, ref: false });
      for (const run of conversation.leftRuns()) {
        // The next turn looks after it, and follows it anew.
        if (turn !== lastTurn) return;
        const outcome = await attend(allowedBy(run), 0, ended.signal).catch(() => null);
        // The user may have ended it meanwhile.
        const isLeft = conversation.leftRuns().includes(run);
        // A look that failed, or found the command still running, changes nothing until the next
        // pause is over. An exit code of 0, or none, counts as succeeded.
        if (isLeft && outcome?.isRunning === false)
          settle(run, outcome.exitCode ? 'failed' : 'succeeded', outcome);
      }
    }
  }

  const allowedBy = (run: ToolExecution) => {
    const { hostId } = run.arguments as { hostId?: string };
    return { host: hosts.find({ hostId, sessionId: undefined }), id: commandIdOf(run) };
  };

  function settle(run: ToolExecution, state: ToolExecutionState, { output, exitCode = 0 }: Outcome): void {
    // Secrets are hidden before the text is clipped, so that the cut cannot split one beforehand.
    // A missing exit code is stored as 0, even for a cancelled run.
    const result = { ...run.result, output: clip(hideSecrets(output)), exitCode, isRunning: false };
    for (const execution of conversation.putRun({ ...run, state, result } as ToolExecution))
      tell({ type: 'tool_execution', execution });
  }

  async function takeUp(prompt: Prompt, signal: AbortSignal): Promise<void> {
    const { record } = conversation;
    if (!isAnnounced) tell({ type: 'conversation_created', conversationId: record.id });
    isAnnounced = true;
    const { text, clientMessageId, recentOutput } = prompt;
    const modelContent = promptWords(text, recentOutput, globalHosts ?? new Map());
    const message = conversation.addUser({
      content: text,
      clientMessageId,
      ...(modelContent !== text && { modelContent }),
      ...(recentOutput && request.scopeTargetId && { hostId: request.scopeTargetId }),
    });
    tell({ type: 'user_message', messageId: message.id, clientMessageId, text });

    // Chosen anew for each prompt, as each may name another model. The choice is kept in the
    // record, where a later compact finds it.
    const profile = profiles.forChat(prompt.model, prompt.officialAccessToken);
    record.agentModel = profile.model;
    await runTurn({
      conversation,
      profile,
      // Looked up whenever the turn asks, not once at its start. The wishes come first, then the
      // policy sent with the prompt, and last the setting.
      findPolicy: async () => (await wishes())?.policy ?? prompt.commandPolicy ?? settings.confirmMode,
      reviewer: profiles.reviewer(profile),
      ...{ system, descriptions, fixed, tools, hosts, approvals, hearsay, signal },
      maxIterations: settings.maxIterations,
      limitText: limitTexts[request.language](settings.maxIterations),
      emit: tell,
      stream: (streamed) => {
        streamingMessageId = streamed?.id;
      },
    });
  }

  function describe(): LiveAgentSession {
    return {
      aiSessionId: id,
      scopeKind: request.scopeKind,
      ...(request.scopeTargetId && { scopeTargetId: request.scopeTargetId }),
      ...(terminalHosts && { terminalSessionId: terminalHosts.sessionId() }),
      ...(isAnnounced && { conversationId: conversation.record.id }),
      busy: work !== null,
      asks: approvals.isAsking(),
    };
  }

  // Throws for a prompt that has had its turn. It returns the queued object itself, so
  // update_queued_message can change it in place.
  const findQueued = (clientMessageId: string): Prompt => {
    const prompt = queue.find((queued) => queued.clientMessageId === clientMessageId);
    if (!prompt) throw new Error('This message is no longer in the queue.');
    return prompt;
  };

  const commands: {
    [Type in AgentCommand['type']]: (command: AgentCommand & { type: Type }) => void | Promise<void>;
  } = {
    prompt(prompt) {
      queue.push(prompt);
      // Not awaited: the command counts as taken once the prompt is in the queue, not when it is
      // answered.
      workOff();
    },
    retry_from_message(prompt) {
      const { record } = conversation;
      const message = record.messages.find(
        ({ id: known, role }) => role === 'user' && known === prompt.messageId,
      );
      // The checks come before the first change, so a refused retry leaves the conversation as it
      // was.
      if (work) throw new Error('The assistant is still at work.');
      if (record.id !== prompt.conversationId || !message) {
        throw new Error('This message is no longer in the conversation.');
      }
      conversation.cutBefore(message);
      conversation.countAnew(fixed);
      tell({ type: 'conversation_rewound', conversation: conversation.now() });
      queue.unshift(prompt);
      workOff();
    },
    update_queued_message({ clientMessageId, text }) {
      findQueued(clientMessageId).text = text;
      tell({ type: 'queued_message_updated', clientMessageId, text });
    },
    delete_queued_message({ clientMessageId }) {
      const prompt = findQueued(clientMessageId);
      queue = queue.filter((queued) => queued !== prompt);
      tell({ type: 'queued_message_deleted', clientMessageId });
    },
    compact({ executionId, officialAccessToken }) {
      const isFree = !work;
      const controller = new AbortController();
      // In an idle chat, compacting takes the place of a turn: prompts wait in the queue, and
      // cancel aborts it. With a turn at work it leaves work untouched and says so through isFree.
      if (isFree) work = controller;
      const profile: AgentProfile = profiles.forChat(
        conversation.record.agentModel ?? '',
        officialAccessToken,
      );
      compactByUser(conversation, { executionId, profile, fixed, isFree }, controller.signal, tell)
        .catch(() => {})
        .finally(() => {
          if (work !== controller) return;
          work = null;
          // Messages may have come meanwhile.
          if (queue.length) workOff();
        });
    },
    cancel({ waiting }) {
      // Keeps a late cancel from hitting the wrong prompt. Say the sender saw one prompt at work
      // and listed the second as waiting: if the second has its turn by now, the one he meant is
      // over, and nothing is aborted.
      if (waiting?.includes(asked)) return;
      // Ends the current turn alone: queued prompts still get theirs, and workOff tells idle after
      // the last. With nothing at work, idle is told right here.
      if (work) work.abort(new Stopped());
      else tell({ type: 'idle' });
    },
    tool_decision({ executionId, attempt, decision, remember }) {
      // A rejection is passed on as null, whatever remember says. The attempt is part of the key,
      // so an answer belongs to one attempt and not to the next.
      const answer = remember ? always : 'once';
      approvals.answer(attemptId(executionId, attempt), decision === 'approve' ? answer : null);
    },
    async end_run({ executionId }) {
      const run = conversation.findRun(executionId);
      if (!run?.result?.isRunning) throw new Error('This command has ended.');
      const allowed = allowedBy(run);
      // A look found here is ended directly and leaves what it has said so far. Otherwise
      // endCommand has to do it; if that fails, settle is not reached and the sender gets the
      // error.
      const look = longLooks.get(allowed.id);
      look?.end();
      settle(run, 'cancelled', look ? { output: look.said() } : await endCommand(allowed, ended.signal));
    },
    question_answer({ executionId, answer, cancelled }) {
      approvals.answer(executionId, cancelled ? null : answer);
    },
  };

  return {
    describe,
    state: () => ({
      ...describe(),
      conversation: conversation.now(),
      queuedPrompts: queue.map(({ clientMessageId, text }) => ({ clientMessageId, text })),
      ...(streamingMessageId && { streamingMessageId }),
      lastEvent,
    }),
    send(command) {
      // A plain lookup would also find inherited names such as toString.
      const take = Object.hasOwn(commands, command.type) && commands[command.type];
      if (!take) throw new Error(`The assistant knows no command "${command.type}".`);
      return (take as (command: AgentCommand) => void | Promise<void>)(command);
    },
    close() {
      queue = [];
      // The events fall silent first, then the work is aborted. Clearing work makes workOff return
      // after its await instead of telling idle and following what is left.
      ended.abort(new Error('cancelled'));
      work?.abort(new Error('cancelled'));
      work = null;
      hosts.close();
    },
  };
}

/**
 * Should an id come twice, the later host wins.
 */
const byId = (hosts: AIGlobalHost[]): Map<string, AIGlobalHost> =>
  new Map(hosts.map((host) => [host.id, host]));
