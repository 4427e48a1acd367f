import type { ChatState } from '#ai/chat/chat-state.ts';
import { asPlainRecord } from '#contract/plain-record.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import { readList, readText } from '#core/record-reader.ts';

interface AgentQuestion {
  question: string;
  options: string[];
  /** Null as long as there is none. */
  answer: string | null;
}

/** What the assistant waits for an answer to. */
export function openQuestion({ messages }: ChatState): ToolExecution | null {
  const last = messages.findLast(({ execution }) => execution?.name === 'ask_user_question')?.execution;
  return last?.state === 'awaiting_answer' ? last : null;
}

export function readQuestion({ arguments: given, result }: ToolExecution): AgentQuestion {
  const { question, options } = asPlainRecord(given);
  return {
    question: readText(question),
    options: readList<unknown>(options).filter((option) => typeof option === 'string'),
    answer: readAnswer(result?.output),
  };
}

function readAnswer(output = '{}'): string | null {
  try {
    const { answer } = asPlainRecord(JSON.parse(output));
    return typeof answer === 'string' ? answer : null;
  } catch {
    return null;
  }
}
