import { parseForeignJSON } from '#contract/foreign-json.ts';
import { ModelError } from './model-error.ts';
import type { Part, Protocol, Turn } from './protocol.ts';

const mostBlocks = 10_000;
const remember = { cache_control: { type: 'ephemeral' } };

export const anthropicMessages: Protocol = {
  path: '/v1/messages',
  headers: (key) => ({ 'anthropic-version': '2023-06-01', ...(key && { 'x-api-key': key }) }),
  body({ system, tools, turns }, { maxOutputTokens }) {
    const messages = turns.map(asMessage);
    // The service remembers up to each mark: tools and system text, and the conversation so far.
    const last = messages.at(-1)?.content;
    const final = last?.at(-1);
    if (last && final) last[last.length - 1] = { ...final, ...remember };
    return {
      max_tokens: maxOutputTokens,
      system: [{ type: 'text', text: system, ...remember }],
      ...(tools.length && {
        tools: tools.map(({ parameters, ...tool }) => ({ ...tool, input_schema: parameters })),
      }),
      messages,
    };
  },
  wishes: [{ thinking: { type: 'adaptive', display: 'summarized' } }],
  say: (text) => [{ type: 'text', text }],
  reader(answer, tell, keep) {
    const blocks: Block[] = [];
    const inputs: string[] = [];
    const usage: Usage = {};
    let complete = false;
    return {
      read(event) {
        const { type, index = 0, content_block: start, delta, message, usage: more } = event as MessageEvent;
        // Nor has a name any, such as that of a list's prototype.
        if (!(index <= mostBlocks)) throw new TypeError('This is no place for a block.');
        for (const told of [message?.usage, more]) if (told) Object.assign(usage, keep(told));
        if (type === 'content_block_start' && start) blocks[index] = { ...keep(start) };
        const block = blocks[index];
        if (block && delta?.text) {
          block.text = (block.text ?? '') + delta.text;
          tell('text', delta.text);
        }
        if (block && delta?.thinking) {
          block.thinking = (block.thinking ?? '') + delta.thinking;
          tell('reasoning', delta.thinking);
        }
        if (block && delta?.signature) block.signature = delta.signature;
        if (delta?.partial_json) inputs[index] = (inputs[index] ?? '') + delta.partial_json;
        if (delta?.stop_reason === 'model_context_window_exceeded' && !answer.text)
          throw new ModelError('The conversation fills the context window.', false);
        if (delta?.stop_reason)
          answer.cutShort = !/^(end_turn|tool_use|stop_sequence)$/.test(delta.stop_reason);
        if (type === 'message_stop') complete = true;
      },
      isOver: () => complete,
      finish() {
        if (!complete) return false;
        for (const [index, block] of blocks.entries()) {
          if (block?.type !== 'tool_use') continue;
          const input = inputs[index] || JSON.stringify(block.input ?? {});
          answer.calls.push({ id: block.id ?? '', name: block.name ?? '', input });
          block.input = objectOf(input);
        }
        // The service refuses texts that hold nothing, its own ones too.
        answer.parts = blocks.filter((block) => block && (block.type !== 'text' || block.text?.trim()));
        if (usage.input_tokens !== undefined) answer.usage = usageOf(usage);
        return true;
      },
    };
  },
};

interface MessageEvent {
  type?: string;
  index?: number;
  content_block?: Block;
  delta?: {
    text?: string;
    thinking?: string;
    signature?: string;
    partial_json?: string;
    stop_reason?: string;
  };
  message?: { usage?: Usage };
  usage?: Usage;
}

interface Block extends Part {
  type?: string;
  id?: string;
  name?: string;
  text?: string;
  thinking?: string;
  signature?: string;
  input?: unknown;
}

interface Usage {
  input_tokens?: number;
  output_tokens?: number;
  cache_read_input_tokens?: number;
  cache_creation_input_tokens?: number;
}

function asMessage(turn: Turn): { role: string; content: Part[] } {
  if (turn.role === 'user') return { role: 'user', content: [{ type: 'text', text: turn.text }] };
  if (turn.role === 'assistant') return { role: 'assistant', content: [...turn.parts] };
  const content = turn.results.map(({ id, output }) => ({
    type: 'tool_result',
    tool_use_id: id,
    content: output,
  }));
  return { role: 'user', content };
}

/** The service wants an object back, whatever the model wrote. */
function objectOf(input: string): object {
  try {
    const value = parseForeignJSON(input);
    return value && typeof value === 'object' && !Array.isArray(value) ? value : {};
  } catch {
    return {};
  }
}

function usageOf(usage: Usage) {
  const cacheRead = usage.cache_read_input_tokens ?? 0;
  const cacheWritten = usage.cache_creation_input_tokens ?? 0;
  return {
    input: (usage.input_tokens ?? 0) + cacheRead + cacheWritten,
    output: usage.output_tokens ?? 0,
    cacheRead,
    cacheWritten,
  };
}
