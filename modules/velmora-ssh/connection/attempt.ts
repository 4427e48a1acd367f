import type { Duplex } from 'node:stream';
import type { AskingServer, ServerQuestions } from '#contract/ssh/session.ts';

/** One call of `connect`, seen by the steps that it takes. */
export interface Attempt {
  /** Aborts when nobody wants the connection any more; its reason is the failure to report. */
  readonly signal: AbortSignal;
  /** A line for the log that the user may see and share after a failure: never a secret. */
  log(line: string): void;
  /** Null when nobody is there to answer. */
  ask: ((questions: ServerQuestions, signal: AbortSignal) => Promise<string[]>) | null;
  showBanner(message: string, server: AskingServer): void;
  /** In how many seconds the login goes on, as a server takes each one-time password once. */
  tellCodeWait?(seconds: number): void;
  /** Opens the stream to the server where another way than the network leads there. Not for jump hosts. */
  reach?(signal: AbortSignal): Promise<Duplex>;
}
