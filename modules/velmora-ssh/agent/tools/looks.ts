import { setTimeout as wait } from 'node:timers/promises';
import { readLook, readProgram } from '#modules/velmora-ssh/agent/approval/read-look.ts';
import type { AgentHost, HostAccess } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { createClippedText } from './clipped-text.ts';
import { holdsHidden, holdsSecret } from './hide-secrets.ts';
import type { HostContext } from './on-host.ts';
import { writeOutside, writeProgram } from './outside.ts';
import { runLook, type Verdict } from './run-look.ts';
import { ChangedMeanwhile, type Outcome } from './tool.ts';

/** What wants more than a look mostly shows it at once. Then the user is asked before anything seems to run. */
const headStartMs = 2000;
/** To see whether a program tells passwords. */
const trialMs = 30_000;

interface PreparedLook {
  /** Null: the user has to allow the real run. Throws `ChangedMeanwhile` when that comes out only now. */
  finish: (() => Promise<Outcome>) | null;
  /** It may still turn out to change something. */
  isFollowed?: boolean;
  /** What made it more than a look: "writes /etc/hosts", "mount". */
  touched?: string;
}

interface Look {
  host: AgentHost;
  command: string;
  ended: Promise<Outcome>;
  said(): string;
  end(): void;
  /** What it wanted after its time. */
  touched?: string;
  over: AbortSignal;
}

/** Their kernel doesn't help. */
const unaided = new WeakSet<AgentHost>();
/** Their time was over, and they go on: by their runs. With the turn they end, as nobody waits for them any more. */
export const longLooks = new Map<string, Look>();

/** Tries a step by looking alone. */
export async function prepareLook(
  command: string,
  timeoutMs: number,
  context: HostContext,
): Promise<PreparedLook> {
  const { host, hosts, policy, words, signal, changed, told } = context;
  // Whoever is asked anyway, or never, allows the real run.
  if (/^(auto|always)$/.test(host.policy ?? policy)) return { finish: null };
  // Who lets it reach the server has not allowed it to do more there than look.
  if (told.reason) return { finish: () => Promise.reject(new ChangedMeanwhile()), isFollowed: true };
  const before = [...longLooks.values()].find((look) => look.host === host && look.command === command);
  const touched = changed || before?.touched;
  if (touched) return { finish: null, touched };
  if (unaided.has(host) && !readLook(command)) return { finish: null, touched: 'cannot be tried first' };
  // Nor does anything begin on a server that he may not have meant.
  if (!hosts.isWanted(host, words)) return { finish: null };
  const look = begin(command, context, signal);
  const ended = look.ended.then(
    () => true,
    (error) => error,
  );
  const end = await Promise.race([ended, wait(headStartMs, false)]);
  if (end instanceof ChangedMeanwhile)
    return end.message ? { finish: null, touched: end.message } : prepareLook(command, timeoutMs, context);
  return { finish: () => attendLook(look, context.executionId, timeoutMs), isFollowed: !end };
}

/** Waits until it ends or the time is over. */
export async function attendLook(look: Look, executionId: string, timeoutMs: number): Promise<Outcome> {
  const outcome = await Promise.race([look.ended, wait(timeoutMs, null, { ref: false })]);
  if (outcome) return outcome;
  const { promise: stopped, resolve } = Promise.withResolvers<'timed_out'>();
  longLooks.set(executionId, look);
  look.over.addEventListener('abort', () => {
    longLooks.delete(executionId);
    resolve('timed_out');
  });
  return { output: look.said(), isRunning: true, stopped };
}

function begin(command: string, context: HostContext, signal: AbortSignal): Look {
  const { host, over } = context;
  const output = createClippedText();
  const stop = new AbortController();
  const ended = run(command, context, AbortSignal.any([signal, over, stop.signal]), output);
  const end = () => stop.abort(new Error('The user has ended it.'));
  const look: Look = { host, command, ended, said: () => output.toString(), end, over };
  ended.catch((error) => {
    if (error instanceof ChangedMeanwhile) look.touched = error.message;
  });
  return look;
}

async function run(
  command: string,
  { host }: HostContext,
  signal: AbortSignal,
  output: ReturnType<typeof createClippedText>,
): Promise<Outcome> {
  const isAided = !unaided.has(host);
  try {
    return await host.use(signal, async (access, either) => {
      if (isAided) {
        const judge = (program: string[]) => judgeProgram(program, access, either);
        return runLook(access, command, either, output, judge);
      }
      const line = readLook(command) ?? [];
      for (const known of line)
        if (known.marks.includes('+secretive') && (await tellsPasswords(access, writeProgram(known), either)))
          throw new ChangedMeanwhile('shows passwords');
      return runLook(access, writeOutside(line), either, output);
    });
  } catch (error) {
    if (!isAided || !(error instanceof ChangedMeanwhile && error.message === 'cannot')) throw error;
    unaided.add(host);
    throw new ChangedMeanwhile();
  }
}

async function judgeProgram(program: string[], access: HostAccess, signal: AbortSignal): Promise<Verdict> {
  const known = readProgram(program, true);
  if (!known) return { look: true };
  // Its project's files it reads in there, and tells only what it is asked for.
  if (known.marks.includes('+opens')) return program[0] === 'git' ? { trust: true } : { look: true };
  const script = `leave() { exit 125; }\n${writeProgram(known)}`;
  return known.marks.includes('+secretive') && (await tellsPasswords(access, script, signal))
    ? { end: 'shows passwords' }
    : { run: script };
}

async function tellsPasswords(access: HostAccess, script: string, signal: AbortSignal): Promise<boolean> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(trialMs)]);
  try {
    const { output } = await runLook(access, script, limit);
    return holdsHidden(output) || holdsSecret(output) || output.includes(' left out ...]');
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof ChangedMeanwhile) throw error;
    return true;
  }
}
