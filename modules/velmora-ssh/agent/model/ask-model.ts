import type { IncomingMessage } from 'node:http';
import { createParser } from 'eventsource-parser';
import { parseForeignJSON, requireModestJSON } from '#contract/foreign-json.ts';
import { anthropicMessages } from './anthropic-messages.ts';
import { chatCompletions } from './chat-completions.ts';
import { inOwnWords } from './in-own-words.ts';
import { connectionLost, ModelError, reasonIn } from './model-error.ts';
import { openAIResponses } from './openai-responses.ts';
import type { ModelAccess, ModelAnswer, Part, Protocol, Question, Tell } from './protocol.ts';
import { sendRequest } from './send-request.ts';

const protocols: Record<ModelAccess['apiType'], Protocol> = {
  openai_responses: openAIResponses,
  openai: chatCompletions,
  anthropic: anthropicMessages,
};

/** In characters, with all that the protocol writes around each word. Far more than the longest answer. */
const answerLimit = 32 * 1024 * 1024;
/** Of these, the last one may repeat the whole answer. */
const eventLimit = 8 * 1024 * 1024;
/** No model reads so much. What services want back with each question could fill the memory. */
const longestRequest = 8 * 1024 * 1024;
/** The words alone. A text without end would hold up all sessions as it grows. */
const textLimit = 1024 * 1024;
/** With its parts, which repeat the words. It is stored, and sent again with every further question. */
const longestAnswer = 3 * textLimit;

/**
 * Sent beside the answer, which itself has up to three for each character. More has only a stream that comes in pieces of
 * a character or two, and takes all of the processor.
 */
const looseBytes = 256 * 1024;

/** One request and its answer, told piece by piece. */
export async function askModel(
  access: ModelAccess,
  question: Question,
  tell: Tell,
  signal: AbortSignal,
): Promise<ModelAnswer> {
  const protocol = protocols[access.apiType];
  const source = `${access.apiType} ${URL.parse(access.baseUrl)?.host} ${access.model}`;
  const bodyFor = (own: string) =>
    protocol.body({ ...question, turns: inOwnWords(question.turns, own, protocol) }, access);
  let response: IncomingMessage;
  try {
    response = await sendWithWishes(access, protocol, bodyFor(source), source, signal);
  } catch (error) {
    // Another key or a new version of the model may not read the reasoning of the old one.
    const hasOwn = question.turns.some((turn) => turn.role === 'assistant' && turn.source === source);
    if (!hasOwn || !isAboutReasoning(error)) throw error;
    response = await sendWithWishes(access, protocol, bodyFor('none'), source, signal);
  }
  return readAnswer(response, protocol, source, tell, signal);
}

function isAboutReasoning(error: unknown): boolean {
  const { status, message } = error as ModelError;
  return (
    (status === 400 || status === 404) &&
    /encrypted|signature|reasoning|thinking|item .*not found/i.test(message)
  );
}

async function readAnswer(
  response: IncomingMessage,
  protocol: Protocol,
  source: string,
  tell: Tell,
  signal: AbortSignal,
): Promise<ModelAnswer> {
  const answer: ModelAnswer = {
    role: 'assistant',
    text: '',
    reasoning: '',
    calls: [],
    parts: [],
    source,
    cutShort: false,
    size: 0,
  };
  let kept = 0;
  const count = (_: string, value: unknown) => {
    if (++kept > mostKept) throw tooLong();
    return value;
  };
  const tellText: Tell = (kind, delta) => {
    if (typeof delta !== 'string') return;
    if (answer.text.length + answer.reasoning.length + delta.length > textLimit) throw tooLong();
    answer[kind] += delta;
    tell(kind, delta);
  };
  const reader = protocol.reader(answer, tellText, (part) => {
    // Copied like an object, a text takes seconds: each character becomes a field.
    if (!part || typeof part !== 'object') throw new TypeError('This is no part of an answer.');
    JSON.stringify(part, count);
    return part;
  });
  let isOver = false;
  const parser = createParser({
    maxBufferSize: eventLimit,
    onError(error) {
      if (error.type === 'max-buffer-size-exceeded') throw tooLong();
    },
    onEvent({ data }) {
      isOver ||= data.trim() === '[DONE]';
      const event = isOver ? null : readEvent(data);
      if (!event) return;
      const failure = failureIn(event);
      if (failure) throw failure;
      reader.read(event);
      isOver = reader.isOver();
    },
  });
  const { socket } = response;
  const before = socket.bytesRead;
  let size = 0;
  try {
    const chunks: AsyncIterable<string> = response.setEncoding('utf8').iterator({ destroyOnReturn: false });
    for await (const chunk of chunks) {
      size += chunk.length;
      const isCrumbled = socket.bytesRead - before > 4 * size + looseBytes;
      if (size > answerLimit || isCrumbled) throw tooLong();
      parser.feed(chunk);
      if (isOver) break;
    }
  } catch (error) {
    // Node reports a cancelled request as a torn connection.
    signal.throwIfAborted();
    if (error instanceof ModelError) throw error;
    if (error instanceof TypeError) throw new ModelError('The model service sent what it must not.', false);
    throw connectionLost();
  } finally {
    if (isOver) leave(response);
    else response.destroy();
  }
  if (!reader.finish()) throw connectionLost();
  const whole = inOrder(answer);
  for (const { input } of whole.calls) requireModest(input);
  if (isDeeper(whole, mostLevels)) throw tooLong();
  whole.size = JSON.stringify(whole).length;
  if (whole.size > longestAnswer) throw tooLong();
  return whole;
}

/** The database reads a thousand, and could not find the conversation again. */
const mostLevels = 200;

const isDeeper = (value: unknown, levels: number): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((part) => isDeeper(part, levels - 1)));

/** No tool has a longer one. */
const longestName = 200;

/** The app refuses a whole conversation over one field of another type. */
function inOrder({ usage, calls, ...answer }: ModelAnswer): ModelAnswer {
  const count = (value: unknown) => (typeof value === 'number' && value > 0 ? Math.round(value) : 0);
  return {
    ...answer,
    calls: calls.map(({ id, name, input }) => ({
      id: String(id),
      // The page shows it whole.
      name: String(name).slice(0, longestName),
      input: String(input),
    })),
    ...(usage && {
      usage: {
        input: count(usage.input),
        output: count(usage.output),
        cacheRead: count(usage.cacheRead),
        cacheWritten: count(usage.cacheWritten),
      },
    }),
  };
}

/** Read to its end, the connection serves the next request. Some services leave it open. */
function leave(response: IncomingMessage): void {
  const timer = setTimeout(() => response.destroy(), 1000).unref();
  response.on('close', () => clearTimeout(timer)).resume();
}

export const tooLong = () => new ModelError('The answer of the model is too long.', false);

/** Tools parse it. */
function requireModest(input: string): void {
  if (input.length > textLimit) throw tooLong();
  try {
    requireModestJSON(input);
  } catch {
    throw tooLong();
  }
}

/** Models write texts, and services few facts around them. */
const mostValues = 20_000;
/** In all events together. Some services send four with each word. */
const mostKept = 1_000_000;

function readEvent(data: string): Part | null {
  try {
    const event = parseForeignJSON(data, mostValues);
    return event && typeof event === 'object' ? (event as Part) : null;
  } catch {
    throw new ModelError('The model service sent what it must not.', false);
  }
}

/** An answer that began well can still end with an error. */
function failureIn(event: Part): ModelError | null {
  const { error, response, type } = event as {
    error?: unknown;
    response?: { error?: unknown };
    type?: string;
  };
  const failure = error ?? response?.error ?? (type === 'error' ? event : null);
  return failure ? new ModelError(reasonIn(failure) || 'The model service failed.', true) : null;
}

/** How many of its protocol's wishes a model has granted. */
const granted = new Map<string, number>();

async function sendWithWishes(
  access: ModelAccess,
  protocol: Protocol,
  body: Part,
  source: string,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const extra = access.apiType === 'anthropic' ? {} : access.customRequestBody;
  const url = access.baseUrl.replace(/\/+$/, '') + protocol.path;
  const headers = protocol.headers(access.apiKey);
  for (let count = granted.get(source) ?? protocol.wishes.length; ; count--) {
    try {
      const wishes = Object.assign({}, ...protocol.wishes.slice(0, count), extra);
      const whole = JSON.stringify({ ...wishes, ...body, model: access.model, stream: true });
      if (whole.length > longestRequest) throw new ModelError('The conversation is too long.', false);
      const response = await sendRequest(url, headers, whole, access, signal);
      granted.set(source, count);
      return response;
    } catch (error) {
      const { status, message } = error as ModelError;
      const isRefused =
        (status === 400 || status === 422) &&
        /support|must be verified|unrecogni|unknown|permitted|extra (inputs|fields)/i.test(message);
      if (!isRefused || !count) throw error;
    }
  }
}
