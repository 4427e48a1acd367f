/*
 * Alternates between asking the model and running the calls it makes, until an answer has no calls
 * and was not cut short. A pass may first fold the conversation, then streams one answer into it
 * and hands its calls to runCalls, whose reports go back into the same conversation for the next
 * question. That conversation is the state the steps share. Errors leave through runTurn, while
 * reaching the step limit is no error and ends with a text of its own.
 */
import type { AgentProfile, ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { AssistantMessage, UserMessage } from '#contract/ssh/agent-conversation.ts';
import { type AgentEvent, outputTokensUsed } from '#contract/ssh/agent-events.ts';
import { readUserWords } from './approval/user-words.ts';
import type { Conversation, FixedTokens } from './conversation/conversation.ts';
import { foldConversation, TooShortToFold } from './conversation/fold-conversation.ts';
import { modelTurns } from './conversation/model-turns.ts';
import { askModel, tooLong } from './model/ask-model.ts';
import { ModelError, withRetries } from './model/model-error.ts';
import type { ModelAnswer, ToolDescription } from './model/protocol.ts';
import type { CallContext } from './run-call.ts';
import { runCalls } from './run-calls.ts';

export interface TurnContext
  extends Pick<CallContext, 'tools' | 'hosts' | 'approvals' | 'hearsay' | 'reviewer'> {
  conversation: Conversation;
  profile: AgentProfile;
  /** The user may change it while the turn goes on. */
  findPolicy(): Promise<ApprovalPolicy>;
  system: string;
  descriptions: ToolDescription[];
  fixed: FixedTokens;
  maxIterations: number;
  /** Said when the limit is reached. */
  limitText: string;
  signal: AbortSignal;
  emit(event: AgentEvent): void;
  /** The message that an answer streams into, or null when it is done. */
  stream(message: AssistantMessage | null): void;
}

/** The share of the context window at which the conversation is folded. */
const fullness = 0.8;
const mostCuts = 3;
/** More calls at once count as several steps: some models repeat one by the hundred. */
const callsOfStep = 16;
/** In characters, of all answers to a question. The whole conversation is stored again and again. */
const mostSaid = 5 * 1024 * 1024;

/** Works on the last message of the conversation until the model has nothing more to do. */
export async function runTurn(context: TurnContext): Promise<void> {
  // Unlike `signal`, this one also aborts when the turn ends by itself or fails, so whoever holds
  // it learns of the end either way.
  const over = new AbortController();
  try {
    await workOff(context, over.signal);
  } finally {
    over.abort(new Error('The turn is over.'));
  }
}

async function workOff(context: TurnContext, over: AbortSignal): Promise<void> {
  const { conversation, emit } = context;
  const texts = conversation.record.messages.filter(
    (message): message is UserMessage => message.role === 'user',
  );
  const words = readUserWords(texts.map(({ content = '' }) => content));
  const report: CallContext['report'] = (execution) => {
    for (const changed of conversation.putRun(execution))
      emit({ type: 'tool_execution', execution: changed });
  };

  // Counts over the whole turn and is not set back by a complete answer: after three cut answers
  // the model may go on, the fourth ends the turn.
  let cuts = 0;
  let said = 0;
  for (let steps = 0; steps < context.maxIterations; steps++) {
    const { contextWindow } = context.profile;
    // With a window of 200,000 tokens this folds above 160,000. A profile without a window skips
    // it and relies on askWithRetries. Where the conversation is too short to fold, the question
    // is asked as it is.
    if (contextWindow && conversation.contextTokens() > contextWindow * fullness) await fold(context);
    const answer = await askWithRetries(context);
    said += answer.size;
    // Checked before the calls run, so an answer that passes the limit starts none of them.
    if (said > mostSaid) throw tooLong();
    if (answer.cutShort) {
      // The next request asks the model to go on. Half a call it would begin anew, up to the same place.
      if (answer.calls.length || ++cuts > mostCuts) throw new ModelError(outOfTokens(context.profile), false);
    } else if (answer.calls.length) {
      // 40 calls add 2 here and 1 by the loop, so they use up 3 steps; up to 15 calls cost just
      // the one.
      steps += Math.floor(answer.calls.length / callsOfStep);
      const policy = await context.findPolicy();
      await runCalls(answer.calls, {
        ...context,
        over,
        policy,
        words,
        report,
        findRun: conversation.findRun,
      });
    } else return emit({ type: 'done' });
  }
  // Read before beginAnswer, so that the new message can't count as the last. Where an assistant
  // message is already last, a blank line sets the limit text apart from it.
  const isCut = conversation.record.messages.at(-1)?.role === 'assistant';
  const text = `${isCut ? '\n\n' : ''}${context.limitText}`;
  const message = conversation.beginAnswer();
  message.content = text;
  delete message.unfinished;
  emit({ type: 'assistant_text', delta: text });
  emit({ type: 'done' });
}

async function fold({ conversation, profile, fixed, signal }: TurnContext): Promise<boolean> {
  const { record } = conversation;
  try {
    await foldConversation(record, profile, profile.maxRetries, profile.contextWindow, signal);
  } catch (error) {
    // False tells askWithRetries that nothing got shorter, so the same question would be too long
    // again.
    if (error instanceof TooShortToFold) return false;
    throw error;
  }
  // The record has changed, so the former token count no longer fits it; kept, it could make the
  // next pass fold again.
  conversation.countAnew(fixed);
  return true;
}

async function askWithRetries(context: TurnContext): Promise<ModelAnswer> {
  const { profile, signal, emit } = context;
  const { maxRetries } = profile;
  const retrying = (retryAttempt: number) => emit({ type: 'retrying', retryAttempt, maxRetries });
  const ask = () => withRetries(maxRetries, signal, retrying, () => askOnce(context));
  try {
    // The `await` keeps a rejection inside this try. The second ask, after the fold, has its full
    // number of retries again, but if that is too long as well, the error goes to the caller.
    return await ask();
  } catch (error) {
    // Only the service knows how much is too much when the profile doesn't say.
    if (!(error instanceof ModelError && error.isTooLong) || !(await fold(context))) throw error;
    return ask();
  }
}

async function askOnce(context: TurnContext): Promise<ModelAnswer> {
  const { conversation, profile, system, descriptions, fixed, signal, emit, stream } = context;
  const question = { system, tools: descriptions, turns: modelTurns(conversation.record) };
  const message = conversation.beginAnswer();
  stream(message);
  try {
    const answer = await askModel(
      profile,
      question,
      (kind, delta) => {
        if (kind === 'text') {
          message.content = (message.content ?? '') + delta;
          emit({ type: 'assistant_text', delta });
        } else {
          message.reasoningContent = (message.reasoningContent ?? '') + delta;
          emit({ type: 'assistant_reasoning', delta });
        }
      },
      signal,
    );
    if (answer.cutShort) {
      // Text that came before the cut stays usable for the next request. Without any there is
      // nothing to go on from, so that case fails at once.
      conversation.breakOffAnswer(message);
      if (!answer.text.trim()) throw new ModelError(outOfTokens(profile), false);
    } else if (answer.text.trim() || answer.calls.length) conversation.finishAnswer(message, answer);
    else throw new ModelError('The model gave an empty answer.', true);
    conversation.countUsage(answer.usage, fixed);
    emit(usageEvent(conversation));
    return answer;
  } catch (error) {
    // Also reached by the errors thrown above, among them the one for a cut answer without text,
    // which is broken off already: a second breakOffAnswer on the same message must do no harm.
    conversation.breakOffAnswer(message);
    throw error;
  } finally {
    stream(null);
  }
}

const outOfTokens = ({ apiType, maxOutputTokens }: AgentProfile): string =>
  apiType === 'anthropic'
    ? `${outputTokensUsed}: the profile allows ${maxOutputTokens}, with those for thinking. Allow more there.`
    : 'The model ran out of output tokens before it could answer.';

function usageEvent({ record }: Conversation): AgentEvent {
  const { promptTokens = 0, completionTokens = 0, totalTokens = 0, context, cache } = record.usage ?? {};
  return {
    type: 'usage',
    promptTokens,
    completionTokens,
    totalTokens,
    ...(context?.estimated && { estimated: true }),
    contextUsage: context ?? {
      systemPromptTokens: 0,
      toolDefinitionTokens: 0,
      messageTokens: 0,
      totalTokens: 0,
    },
    ...(cache && { cacheUsage: cache }),
  };
}
