import { randomUUID } from 'node:crypto';
import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { ModelCall } from '#contract/ssh/agent-conversation.ts';
import type { ToolExecution, ToolExecutionState } from '#contract/ssh/agent-tools.ts';
import { type Approvals, attemptId } from './approval/approvals.ts';
import type { Hearsay } from './approval/hearsay.ts';
import type { Reviewer } from './approval/review-step.ts';
import { codeOf, findUnclearText } from './approval/unclear-text.ts';
import type { UserWords } from './approval/user-words.ts';
import type { AgentHosts } from './hosts/agent-host.ts';
import { RunsOn } from './tools/allowed-command.ts';
import { askUserQuestion, readQuestion } from './tools/ask-user-question.ts';
import { clip } from './tools/clipped-text.ts';
import { hideSecrets, holdsHidden } from './tools/hide-secrets.ts';
import { ofHost, placeAndReason } from './tools/on-host.ts';
import {
  ChangedMeanwhile,
  type Outcome,
  type Step,
  type Tool,
  type ToolContext,
  ToolFailure,
} from './tools/tool.ts';
import { readToolInput, type ToolInput } from './tools/tool-input.ts';

export interface CallContext {
  tools: ReadonlyMap<string, Tool>;
  hosts: AgentHosts;
  approvals: Approvals;
  policy: ApprovalPolicy;
  words: UserWords;
  hearsay: Hearsay;
  reviewer: Reviewer | null;
  signal: AbortSignal;
  over: AbortSignal;
  report(execution: ToolExecution): void;
  findRun: ToolContext['findRun'];
}

/** Runs the step when the others on its host allow it. */
export type TakeTurn = (step: Step, run: () => Promise<void>) => Promise<void>;

/** A call among the others of its answer. */
export interface CallTurn {
  takeTurn: TakeTurn;
  /** Resolves when none before it may still ask the user. */
  mayAsk(): Promise<void>;
  /** It won't ask any more. */
  decided(): void;
}

/** A file that changes again and again is none to work on. */
const mostTries = 3;

/** Does what the model asks for, from the approval to the result. Failures are results, too. */
export async function runCall(
  call: ModelCall,
  context: CallContext,
  { takeTurn, mayAsk, decided }: CallTurn,
): Promise<void> {
  const { signal } = context;
  const isKnown = context.tools.has(call.name) || call.name === askUserQuestion.name;
  let execution = {
    executionId: randomUUID(),
    // Any other name could mean something to whoever reads the record.
    name: isKnown ? call.name : 'unknown',
    state: 'running',
    providerCallId: call.id,
  } as ToolExecution;
  const start = performance.now();
  const report = (state: ToolExecutionState, changes: Partial<ToolExecution> = {}) => {
    execution = { ...execution, ...changes, state } as ToolExecution;
    context.report(execution);
  };
  const finish = (state: ToolExecutionState, { output, exitCode = 0, isRunning }: Outcome) => {
    const durationMs = Math.round(performance.now() - start);
    const result = { output: clip(hideSecrets(output)), exitCode, durationMs };
    report(state, { result: { ...result, ...(isRunning !== undefined && { isRunning }) } });
  };

  async function askUser(input: ToolInput) {
    const question = readQuestion(input);
    await mayAsk();
    const show = () => report('awaiting_answer', { arguments: question });
    const answer = await context.approvals.ask(execution.executionId, show, signal);
    if (answer === null) report('rejected');
    else finish('succeeded', { output: JSON.stringify({ answer }) });
  }

  async function take(tool: Tool, input: ToolInput) {
    // Until it is prepared, and where that fails.
    execution = { ...execution, arguments: wishedArguments(input, context.hosts) } as ToolExecution;
    signal.throwIfAborted();
    if (holdsHidden(JSON.stringify(JSON.parse(call.input || '{}')))) {
      throw new ToolFailure(
        'A secret was hidden from you there, and your words would take its place. Work around it: change a file with file_edit before or behind it, or let a command pass it on.',
      );
    }
    let changed = '';
    for (let attempt = 1; attempt <= mostTries; attempt++) {
      const step = await tool.prepare(input, { ...context, executionId: execution.executionId, changed });
      const { fileDiff, told } = step;
      execution = {
        ...execution,
        ...(attempt > 1 && { attempt }),
        arguments: {
          ...placeAndReason(input, step.host),
          ...step.arguments,
          ...(told?.reason && { touched: told.reason }),
        },
        ...(fileDiff && { fileDiff }),
      } as ToolExecution;
      try {
        await takeTurn(step, () => approveAndRun(step));
        return;
      } catch (error) {
        if (!(error instanceof ChangedMeanwhile)) throw error;
        changed = error.message;
      }
    }
    throw new ToolFailure('What this works on keeps changing.');
  }

  async function approveAndRun(step: Step) {
    const hidden = hiddenText(execution);
    if (hidden)
      return finish('needs_revision', {
        output: `Leave out ${hidden}, or write it as an escape that all can see.`,
      });
    const verdict = await context.approvals.judge(
      {
        ...context,
        attemptId: attemptId(execution.executionId, execution.attempt),
        tool: call.name,
        step,
        mayAsk,
        report: (state, review) => report(state, review && { approvalReview: review }),
      },
      signal,
    );
    if (!step.isFollowed) decided();
    if (verdict !== 'run') return report(verdict);
    report('running');
    const outcome = await step.run(signal);
    finish(outcome.isRunning ? 'timed_out' : outcome.exitCode ? 'failed' : 'succeeded', outcome);
    outcome.stopped?.then((state) => {
      // It may have ended since, or the user has gone back to before it.
      if (!context.findRun(execution.executionId)?.result?.isRunning) return;
      finish(state, { output: outcome.output, ...(state === 'interrupted' && { isRunning: true }) });
    });
  }

  try {
    const tool = context.tools.get(call.name);
    const input = readToolInput(call.input);
    if (call.name === askUserQuestion.name) await askUser(input);
    else if (tool) await take(tool, input);
    else throw new ToolFailure(`There is no tool "${call.name}".`);
  } catch (error) {
    if (error instanceof RunsOn) finish('interrupted', { output: error.message, isRunning: true });
    else if (signal.aborted) report('cancelled');
    else finish('failed', { output: reasonOf(error), exitCode: 1 });
  }
}

/** What the model asks for, as far as the user has to know it, and where. */
function wishedArguments(input: ToolInput, hosts: AgentHosts): object {
  const wished = ['command', 'path', 'url', 'action', 'input'].flatMap((name) => {
    const text = input.optionalText(name);
    return text === undefined ? [] : [[name, text]];
  });
  try {
    return { ...placeAndReason(input, hosts.find(ofHost(input))), ...Object.fromEntries(wished) };
  } catch {
    return Object.fromEntries(wished);
  }
}

const turnsText = /[\u202a-\u202e\u2066-\u2069]/;

/** What decides about a step must be visible to whoever approves it. */
function hiddenText({ arguments: given, fileDiff }: ToolExecution): string | null {
  const { command = '', path, url, input = '', content, explanation = '' } = given as Record<string, string>;
  // Keys below the blank are shown by their names.
  const unclear = findUnclearText(command) ?? findUnclearText(input.replace(/(?![\x7f-\x9f])\p{Cc}/gu, ''));
  if (unclear) return unclear;
  const text = content ?? fileDiff?.modifiedContent ?? '';
  const found =
    /[\p{Cc}\p{Cf}\u115f\u1160\u3164\uffa0\u2028\u2029\u2800]/u.exec(`${path}${url}`) ??
    turnsText.exec(explanation) ??
    // These show a text in another order than it has.
    (turnsText.test(fileDiff?.originalContent ?? '') ? null : turnsText.exec(text));
  return found && codeOf(found[0]);
}

/** The server's own words and paths stand beside the message, of any length. */
function reasonOf(error: unknown): string {
  const { message, details } = error as Error & { details?: { message?: unknown } };
  if (typeof details?.message !== 'string') return clip(message);
  return clip(`${message.replace(/\.$/, '')}: ${details.message}`);
}
