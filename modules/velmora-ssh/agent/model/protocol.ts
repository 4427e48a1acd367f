import type { AgentProfile } from '#contract/ssh/agent.ts';
import type { ModelCall } from '#contract/ssh/agent-conversation.ts';

/** The fields of a profile that a request needs. */
export type ModelAccess = Pick<
  AgentProfile,
  | 'apiType'
  | 'baseUrl'
  | 'apiKey'
  | 'model'
  | 'customRequestBody'
  | 'maxOutputTokens'
  | 'userAgent'
  | 'httpProxy'
>;

/** A record in the service's own form. */
export type Part = Record<string, unknown>;

export interface Question {
  system: string;
  tools: ToolDescription[];
  turns: Turn[];
}

export interface ToolDescription {
  name: string;
  description: string;
  /** A JSON schema. */
  parameters: object;
}

export type Turn =
  | { role: 'user'; text: string }
  /** One for every call of the answer before it, refused and cancelled ones included. */
  | { role: 'results'; results: CallResult[] }
  | AnswerTurn;

export interface CallResult {
  id: string;
  output: string;
}

export interface AnswerTurn {
  role: 'assistant';
  text: string;
  calls: ModelCall[];
  /** Goes back to the service as it came, with all that the model needs to think on. */
  parts: Part[];
  /** Where the parts came from; empty for an answer that only its text is left of. */
  source: string;
}

export interface ModelAnswer extends AnswerTurn {
  reasoning: string;
  /** Absent when the service doesn't tell. */
  usage?: ModelUsage;
  /** The service stopped before the model was done. Its calls may be half and are never run. */
  cutShort: boolean;
  /** In characters, with all that goes back to the service. */
  size: number;
}

export interface ModelUsage {
  /** Cached ones included. */
  input: number;
  output: number;
  cacheRead: number;
  cacheWritten: number;
}

export type Tell = (kind: 'text' | 'reasoning', delta: string) => void;

/** For each part that stays until the answer is over. Throws when they hold too much, or one is no object. */
export type Keep = <Kept>(part: Kept) => Kept;

/** Takes an answer in, event by event. */
export interface AnswerReader {
  read(event: Part): void;
  /** The last event has come, though the stream may stay open. */
  isOver(): boolean;
  /** Called once, after the last event. False while something is missing. */
  finish(): boolean;
}

export interface Protocol {
  path: string;
  headers(key: string): Record<string, string>;
  /** Fields that some models refuse. The last ones are given up first. */
  wishes: Part[];
  body(question: Question, access: ModelAccess): Part;
  /** A text of the assistant in the service's own form. */
  say(text: string): Part[];
  reader(answer: ModelAnswer, tell: Tell, keep: Keep): AnswerReader;
}
