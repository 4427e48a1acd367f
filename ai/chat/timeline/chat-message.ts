import type { ToolExecution } from '#contract/ssh/agent-tools.ts';

/** One thing that was said or done. Never changed: a newer state takes its place. */
export interface AIChatMessage {
  id: string;
  role: 'user' | 'assistant' | 'error' | 'tool';
  /** As it is read; of an answer its Markdown. Empty for a run. */
  content: string;
  createdAt: number;
  /** A question with its mention links, as the agent has it. */
  sourceContent?: string;
  /** The id that this device gave a question. */
  clientMessageId?: string;
  /** The question waits until the agent has time for it. */
  status?: 'queued';
  reasoningText?: string;
  /** The answer that ends its turn. */
  finalAnswer?: boolean;
  /** Its turn ended in the middle of it. */
  isCutOff?: true;
  /** More text is coming. */
  streaming?: boolean;
  /** What came last: to read a long answer from its beginning each time would hold up the page. */
  lastPart?: string;
  execution?: ToolExecution;
}
