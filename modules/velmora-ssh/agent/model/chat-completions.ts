/*
 * Speaks the streaming chat protocol with "/chat/completions". `body` turns the conversation into
 * messages, and `reader` gathers the streamed pieces of one answer. Text and reasoning go out
 * through `tell`, which also fills `answer`, while calls and reasoning fields collect in the
 * reader's own variables. `finish` then joins both into `answer.calls` and `answer.parts`, and
 * `asMessages` sends those parts back unchanged with the next question.
 */
import { randomUUID } from 'node:crypto';
import type { Part, Protocol, Turn } from './protocol.ts';

export const chatCompletions: Protocol = {
  path: '/chat/completions',
  headers: (key): Record<string, string> => (key ? { authorization: `Bearer ${key}` } : {}),
  body: ({ system, tools, turns }) => ({
    messages: [{ role: 'system', content: system }, ...turns.flatMap(asMessages)],
    ...(tools.length && { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
  }),
  wishes: [{ stream_options: { include_usage: true } }],
  say: (content) => [{ role: 'assistant', content }],
  reader(answer, tell, keep) {
    const message: Part = {};
    const thoughts: unknown[] = [];
    const calls: Call[] = [];
    let finish = '';
    return {
      read(event) {
        const { choices, usage } = event as Chunk;
        if (usage) answer.usage = usageOf(usage);
        const choice = choices?.[0];
        // Kept once it has come, since a later chunk may carry only the usage and no choice.
        finish = choice?.finish_reason || finish;
        const delta = choice?.delta ?? {};
        if (delta.content) tell('text', delta.content);
        const thought = delta.reasoning_content || delta.reasoning;
        // Told once, even if a service fills both fields. What goes back is gathered apart, in
        // `message`.
        if (thought) tell('reasoning', thought);
        // Services name these fields differently and want theirs back, also when it stayed empty.
        for (const field of ['reasoning_content', 'reasoning'] as const)
          if (field in delta) message[field] = `${message[field] ?? ''}${delta[field] ?? ''}`;
        if (delta.reasoning_details)
          for (const detail of delta.reasoning_details) thoughts.push(keep(detail));
        for (const piece of delta.tool_calls ?? []) addPiece(calls, keep(piece));
      },
      // The usage may still follow; "[DONE]" tells.
      isOver: () => false,
      finish() {
        // Go by the calls: some servers say "stop" all the same.
        if (!finish) return false;
        // Indexes with a gap, say 0 and 2, leave a hole in the list.
        const asked = calls.filter(Boolean);
        // Changed in place, so that `answer.calls` and the parts sent back agree. An empty text
        // would not parse as JSON.
        for (const call of asked) call.function.arguments ||= '{}';
        answer.calls = asked.map((call) => ({
          id: call.id,
          name: call.function.name,
          input: call.function.arguments,
        }));
        const content = answer.text || (asked.length ? null : '');
        answer.parts = [
          {
            role: 'assistant',
            content,
            ...message,
            ...(thoughts.length && { reasoning_details: thoughts }),
            ...(asked.length && { tool_calls: asked }),
          },
        ];
        answer.cutShort = /^(length|content_filter)$/.test(finish);
        return true;
      },
    };
  },
};

interface Chunk {
  choices?: { delta?: Delta | null; finish_reason?: string | null }[];
  usage?: Usage | null;
}

interface Delta {
  content?: string | null;
  reasoning_content?: string | null;
  reasoning?: string | null;
  reasoning_details?: unknown[] | null;
  tool_calls?: CallPiece[] | null;
}

interface CallPiece extends Part {
  index?: number;
  id?: string;
  function?: { name?: string | null; arguments?: string | object | null };
}

interface Call extends Part {
  id: string;
  function: { name: string; arguments: string };
}

interface Usage {
  prompt_tokens?: number;
  completion_tokens?: number;
  prompt_tokens_details?: { cached_tokens?: number; cache_write_tokens?: number } | null;
  prompt_cache_hit_tokens?: number;
}

/**
 * A piece that would open a call at this index or beyond is dropped. Calls already begun still
 * grow.
 */
const mostCalls = 1000;

/** A piece belongs to the call with its index; without one, a new id begins a new call. */
function addPiece(calls: Call[], { index, ...piece }: CallPiece): void {
  const isNew = piece.id && !calls.some((call) => call?.id === piece.id);
  // Without indexes, id "a" opens call 0, a piece without an id adds to call 0, and id "b" opens
  // call 1.
  const at = index ?? (isNew || !calls.length ? calls.length : calls.length - 1);
  const call = calls[at];
  const { name, arguments: given } = piece.function ?? {};
  // Some servers send them whole, as an object.
  const input = given && typeof given === 'object' ? JSON.stringify(given) : given;
  if (call) {
    // The first name that isn't empty stays, so a repeated one isn't doubled. Arguments are
    // joined: '{"a"' and ':1}' give '{"a":1}'.
    call.function.name ||= name ?? '';
    call.function.arguments += input ?? '';
  } else if (at < mostCalls) {
    // The result finds its call by this id, so a call that came without one gets its own.
    const id = piece.id || `call_${randomUUID()}`;
    calls[at] = { ...piece, id, type: 'function', function: { name: name ?? '', arguments: input ?? '' } };
  }
}

function asMessages(turn: Turn): Part[] {
  if (turn.role === 'user') return [{ role: 'user', content: turn.text }];
  if (turn.role === 'assistant') return turn.parts;
  return turn.results.map(({ id, output }) => ({ role: 'tool', tool_call_id: id, content: output }));
}

/**
 * A reported zero in `cached_tokens` counts; only when it is absent does `prompt_cache_hit_tokens`
 * step in.
 */
const usageOf = (usage: Usage) => ({
  input: usage.prompt_tokens ?? 0,
  output: usage.completion_tokens ?? 0,
  cacheRead: usage.prompt_tokens_details?.cached_tokens ?? usage.prompt_cache_hit_tokens ?? 0,
  cacheWritten: usage.prompt_tokens_details?.cache_write_tokens ?? 0,
});
