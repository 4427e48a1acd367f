import { setImmediate as othersTurn } from 'node:timers/promises';
import type { ModelCall } from '#contract/ssh/agent-conversation.ts';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import type { AgentHosts } from './hosts/agent-host.ts';
import { type CallContext, runCall, type TakeTurn } from './run-call.ts';
import { ofHost } from './tools/on-host.ts';
import { readToolInput } from './tools/tool-input.ts';

const mostHosts = 12;
/** Servers allow a few channels on a connection. */
const mostOnHost = 4;

/**
 * Runs the calls of one answer. Hosts are worked on side by side. On each one, steps that only read run together,
 * and one that changes something has its turn after those before it and before those behind it. Questions to the user
 * open in the order of the calls, however long the checks before them take.
 */
export async function runCalls(calls: ModelCall[], context: CallContext): Promise<void> {
  const limit = createLimit(mostHosts);
  /** All sessions have theirs between two calls: some take long to judge, and models may send hundreds. */
  const turns = createLimit(1);
  const lanes = Map.groupBy(calls, (call) => machineOf(call, context.hosts));
  const places = new Map(calls.map((call, index) => [call, index]));
  /** Calls that have begun and may still ask the user, by their places. */
  const undecided = new Map<number, Promise<void>>();

  await Promise.all([...lanes.values()].map((lane) => limit(() => runLane(lane, run))));

  async function run(call: ModelCall, takeTurn: TakeTurn): Promise<void> {
    const place = places.get(call) ?? 0;
    const { promise, resolve } = Promise.withResolvers<void>();
    undecided.set(place, promise);
    const decided = () => {
      undecided.delete(place);
      resolve();
    };
    const mayAsk = async () => {
      // Another one may have begun meanwhile.
      for (let earlier = before(place); earlier; earlier = before(place)) await earlier;
    };
    await turns(othersTurn);
    await runCall(call, context, { takeTurn, mayAsk, decided }).finally(decided);
  }

  function before(place: number): Promise<void> | undefined {
    return [...undecided].find(([other]) => other < place)?.[1];
  }
}

async function runLane(
  calls: ModelCall[],
  runCall: (call: ModelCall, takeTurn: TakeTurn) => Promise<void>,
): Promise<void> {
  const reading = new Set<Promise<void>>();
  for (const call of calls) {
    while (reading.size >= mostOnHost) await Promise.race(reading);
    const started = Promise.withResolvers<void>();
    const done = runCall(call, async ({ risk, isFollowed }, run) => {
      if (!isFollowed && (!risk || risk.level === 'reads')) started.resolve();
      else await Promise.all([...reading].filter((other) => other !== done));
      await run();
    });
    reading.add(done);
    done.finally(() => reading.delete(done));
    await Promise.race([started.promise, done]);
  }
  await Promise.all(reading);
}

/** Not by what a call names: beside a terminal any name leads to the same host. */
function machineOf({ input }: ModelCall, hosts: AgentHosts): string | null {
  try {
    return hosts.find(ofHost(readToolInput(input))).machine;
  } catch {
    return null;
  }
}
