import { setTimeout as wait } from 'node:timers/promises';
import type { Look } from '#modules/velmora-ssh/agent/approval/read-look.ts';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { withoutVariables } from './hide-secrets.ts';
import { MoreThanLook, runLook } from './run-look.ts';
import { ChangedMeanwhile, type Outcome, type ToolContext } from './tool.ts';

/** What wants more than a look mostly shows it at once. Then the user is asked before anything seems to run. */
const headStartMs = 2000;

interface PreparedLook {
  /** Null: the user has to allow the real run. Throws `ChangedMeanwhile` when that comes out only now. */
  finish: ((signal: AbortSignal) => Promise<Outcome>) | null;
  /** It may still turn out to change something. */
  isFollowed?: boolean;
  /** What made it more than a look: "writes /etc/hosts", "mount". */
  touched?: string;
}

/** Tries steps by looking alone. */
export function createLooks(timeoutMs: number) {
  /** Machines whose kernel doesn't help. */
  const unaided = new Set<string>();

  async function run(host: AgentHost, look: Look, signal: AbortSignal): Promise<Outcome> {
    try {
      return await host.use(signal, async (access, either) => {
        const outcome = await runLook(access, look, timeoutMs, either);
        return { ...outcome, output: withoutVariables(outcome.output, access.environment) };
      });
    } catch (error) {
      if (!(error instanceof MoreThanLook)) throw error;
      if (error.reason !== 'cannot') throw new ChangedMeanwhile(error.reason);
      unaided.add(host.machine);
      throw new ChangedMeanwhile();
    }
  }

  return async function prepare(host: AgentHost, look: Look, context: ToolContext): Promise<PreparedLook> {
    const { hosts, policy, words, signal, changed } = context;
    // Whoever is asked anyway, or never, allows the real run.
    if (/^(auto|always)$/.test(host.policy ?? policy)) return { finish: null };
    if (changed) return { finish: null, touched: changed };
    if (look.needsKernel && unaided.has(host.machine)) return { finish: null };
    // Then the user is asked first.
    if (look.addresses.length || !hosts.isWanted(host, words))
      return { finish: (until) => run(host, look, until), isFollowed: look.needsKernel };
    const outcome = run(host, look, signal);
    const ended = outcome.then(
      () => true,
      (error) => error,
    );
    const end = await Promise.race([ended, wait(headStartMs, false)]);
    if (end instanceof ChangedMeanwhile)
      return { finish: null, ...(end.message && { touched: end.message }) };
    return { finish: () => outcome, isFollowed: !end };
  };
}
