import { setTimeout as wait } from 'node:timers/promises';
import { readLook, readProgram } from '#modules/velmora-ssh/agent/approval/read-look.ts';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import type { HostContext } from './on-host.ts';
import { type Judge, launchedOutside, runLook } from './run-look.ts';
import { ChangedMeanwhile, type Outcome } from './tool.ts';

/** What wants more than a look mostly shows it at once. Then the user is asked before anything seems to run. */
const headStartMs = 2000;

interface PreparedLook {
  /** Null: the user has to allow the real run. Throws `ChangedMeanwhile` when that comes out only now. */
  finish: ((signal: AbortSignal) => Promise<Outcome>) | null;
  /** It may still turn out to change something. */
  isFollowed?: boolean;
  /** Others hear of these. */
  addresses?: string[];
  /** What made it more than a look: "writes /etc/hosts", "mount". */
  touched?: string;
}

/** Their kernel doesn't help. */
const unaided = new WeakSet<AgentHost>();

/** Tries a step by looking alone. */
export async function prepareLook(
  command: string,
  timeoutMs: number,
  context: HostContext,
): Promise<PreparedLook> {
  const { host, hosts, policy, words, signal, changed } = context;
  // Whoever is asked anyway, or never, allows the real run.
  if (/^(auto|always)$/.test(host.policy ?? policy)) return { finish: null };
  if (changed) return { finish: null, touched: changed };
  const known = unaided.has(host) ? readLook(command) : { addresses: [] };
  // Nor does anything begin on a server that he may not have meant.
  if (!known || !hosts.isWanted(host, words)) return { finish: null };
  const { addresses } = known;
  // Then the user is asked first.
  if (addresses.length)
    return { finish: (until) => run(command, timeoutMs, context, until), isFollowed: true, addresses };
  const outcome = run(command, timeoutMs, context, signal);
  const ended = outcome.then(
    () => true,
    (error) => error,
  );
  const end = await Promise.race([ended, wait(headStartMs, false)]);
  if (end instanceof ChangedMeanwhile)
    return end.message ? { finish: null, touched: end.message } : prepareLook(command, timeoutMs, context);
  return { finish: () => outcome, isFollowed: !end };
}

async function run(command: string, timeoutMs: number, { host, words }: HostContext, signal: AbortSignal) {
  const known = readLook(command);
  const judge: Judge = async (program, tellsPasswords) => {
    const found = readProgram(program, true);
    const admits = (each: string) => words.admitAddress(host.machine.startsWith(`${each}:`) ? '@3' : each);
    if (!found?.addresses.every(admits)) return '';
    // Its project's files it reads in there, and tells only what it is asked for.
    if (found.marks.includes('+opens')) return program[0] === 'git' ? 'trusted' : '';
    const script = launchedOutside(found.script);
    return found.marks.includes('+secretive') && (await tellsPasswords(script)) ? '!shows passwords' : script;
  };
  const isAided = !unaided.has(host);
  const script = isAided ? command : (known?.script ?? '');
  try {
    return await host.use(signal, async (access, either) => {
      const outcome = await runLook(access, script, timeoutMs, either, isAided ? judge : undefined);
      // It may be on its way to a change. Allowed, it goes on.
      if (outcome.timedOut && !known) throw new ChangedMeanwhile('takes longer');
      return outcome;
    });
  } catch (error) {
    if (!isAided || !(error instanceof ChangedMeanwhile && error.message === 'cannot')) throw error;
    unaided.add(host);
    throw new ChangedMeanwhile();
  }
}
