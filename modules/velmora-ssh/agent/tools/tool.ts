import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { ToolExecution, ToolFileDiff } from '#contract/ssh/agent-tools.ts';
import type { Hearsay, Told } from '#modules/velmora-ssh/agent/approval/hearsay.ts';
import type { Risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import type { UserWords } from '#modules/velmora-ssh/agent/approval/user-words.ts';
import type { AgentHost, AgentHosts } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import type { ToolDescription } from '#modules/velmora-ssh/agent/model/protocol.ts';
import type { ToolInput } from './tool-input.ts';

/** Something that the model can do. */
export interface Tool extends ToolDescription {
  /**
   * Gets a step ready for approval, up to what the user has to see of it. Changes nothing yet. Throws a
   * `ToolFailure` when it can't be done.
   */
  prepare(input: ToolInput, context: ToolContext): Promise<Step> | Step;
}

export interface ToolContext {
  hosts: AgentHosts;
  /** Aborts with the turn. */
  signal: AbortSignal;
  /** Aborts once the turn is over, however it ends. */
  over: AbortSignal;
  executionId: string;
  /** Of the prompt; the host's own goes first. */
  policy: ApprovalPolicy;
  words: UserWords;
  hearsay: Hearsay;
  /** Why this step, prepared just before, became another one. */
  changed?: string;
  /** Anything that was done in this chat. */
  findRun(executionId: string): ToolExecution | undefined;
}

export interface Step {
  /** As the user sees them, and exactly what will be done. */
  arguments: object;
  /** Where it is done, if on a server. */
  host?: AgentHost;
  /** Null: it touches nothing but the chat. */
  risk: Risk | null;
  /** What its words would tell there of other servers. */
  told?: Told;
  /** Whatever comes behind it is prepared with what it has brought. */
  isFollowed?: boolean;
  fileDiff?: ToolFileDiff;
  /** For a reviewer, who gets no whole files. */
  edit?: { oldText: string; newText: string; isEverywhere: boolean };
  /** Throws `ChangedMeanwhile` when the step is no longer the one that was prepared. */
  run(signal: AbortSignal): Promise<Outcome> | Outcome;
}

export interface Outcome {
  output: string;
  /** 0 when left out. */
  exitCode?: number;
  /** The time to wait for it is over. It goes on. */
  isRunning?: boolean;
  /** Resolves when it is ended nevertheless: with "interrupted" it may go on. */
  stopped?: Promise<'cancelled' | 'timed_out' | 'interrupted'>;
}

/** A reason that the model can do something with. */
export class ToolFailure extends Error {}

/** Its message may tell why. */
export class ChangedMeanwhile extends Error {}

/** The user has stopped the turn. Where it ends in another way, what he has allowed goes on. */
export class Stopped extends Error {}
