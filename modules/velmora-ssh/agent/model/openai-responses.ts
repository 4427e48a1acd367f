/*
 * Speaks the streaming protocol with "/responses". Deltas serve only the text and reasoning that
 * are told on the way; what goes back to the service comes from whole items, gathered in
 * `answer.parts`. The closing event sets `response`, on which both `isOver` and `finish` depend.
 * `finish` then draws the calls out of the parts, and `asItems` returns those parts with the next
 * question.
 */
import type { Part, Protocol, Turn } from './protocol.ts';

export const openAIResponses: Protocol = {
  path: '/responses',
  headers: (key): Record<string, string> => (key ? { authorization: `Bearer ${key}` } : {}),
  body: ({ system, tools, turns }) => ({
    instructions: system,
    input: turns.flatMap(asItems),
    ...(tools.length && { tools: tools.map((tool) => ({ type: 'function', strict: false, ...tool })) }),
    // Nothing stays with the service, so the reasoning has to travel along.
    store: false,
  }),
  wishes: [{ include: ['reasoning.encrypted_content'] }, { reasoning: { summary: 'auto' } }],
  say: (text) => [{ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] }],
  reader(answer, tell, keep) {
    let response: ResponseEvent['response'];
    return {
      read(event) {
        const { type, delta = '', item, response: whole } = event as ResponseEvent;
        switch (type) {
          case 'response.output_text.delta':
          case 'response.refusal.delta':
            return tell('text', delta);
          case 'response.reasoning_summary_part.added':
            // A blank line between two summaries, but none before the first.
            return answer.reasoning ? tell('reasoning', '\n\n') : undefined;
          case 'response.reasoning_summary_text.delta':
          case 'response.reasoning_text.delta':
            return tell('reasoning', delta);
          case 'response.output_item.done':
            // Finished items hold the whole arguments of a call, so their pieces need no joining.
            if (item) answer.parts.push(keep(item));
            return;
          case 'response.completed':
          case 'response.incomplete':
            // Never left undefined here: a closing event without a body still ends the answer.
            response = whole ?? {};
            // Only when no item came by itself; otherwise each would be there twice, and its call
            // too.
            if (!answer.parts.length) for (const part of response.output ?? []) answer.parts.push(keep(part));
            answer.cutShort = type === 'response.incomplete';
        }
      },
      isOver: () => response !== undefined,
      finish() {
        if (!response) return false;
        // Messages and reasoning stay in the parts alone. A call without arguments gets '{}',
        // which parses as JSON, but its part keeps what the service sent.
        for (const { type, call_id: id, name, arguments: input } of answer.parts as Item[])
          if (type === 'function_call')
            answer.calls.push({ id: id ?? '', name: name ?? '', input: input || '{}' });
        if (response.usage) answer.usage = usageOf(response.usage);
        return true;
      },
    };
  },
};

interface ResponseEvent {
  type?: string;
  delta?: string;
  item?: Item;
  response?: { output?: Item[]; usage?: Usage };
}

interface Item extends Part {
  type?: string;
  call_id?: string;
  name?: string;
  arguments?: string;
}

interface Usage {
  input_tokens?: number;
  output_tokens?: number;
  input_tokens_details?: { cached_tokens?: number; cache_write_tokens?: number };
}

function asItems(turn: Turn): Part[] {
  if (turn.role === 'user') return [{ type: 'message', role: 'user', content: turn.text }];
  if (turn.role === 'assistant') return turn.parts;
  // `call_id` ties the output to its call, so it must be the id that `finish` took from there.
  return turn.results.map(({ id, output }) => ({ type: 'function_call_output', call_id: id, output }));
}

const usageOf = (usage: Usage) => ({
  input: usage.input_tokens ?? 0,
  output: usage.output_tokens ?? 0,
  cacheRead: usage.input_tokens_details?.cached_tokens ?? 0,
  cacheWritten: usage.input_tokens_details?.cache_write_tokens ?? 0,
});
