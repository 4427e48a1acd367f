import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import type { Process, ProcessList } from './process.ts';

interface Sample {
  clock: number;
  cpuSeconds: Map<string, number>;
}

interface MeasuredProcesses {
  processes: Process[];
  isAverage: boolean;
}

/** Over less time the server's clock ticks are too coarse. */
export const shortestSpan = 2;

/**
 * A server only knows how much processor time a process has taken since its start. What it takes now is the
 * difference to the answer before; the first answer holds the average.
 */
export function measureCPU(): (connection: Connection, list: ProcessList) => Promise<MeasuredProcesses> {
  const samples = new WeakMap<Connection, { before: Sample | null; last: Sample }>();
  return async (connection, { clock, processes }) => {
    let { before, last } = samples.get(connection) ?? { before: null, last: null };
    if (!last || clock - last.clock >= shortestSpan) {
      before = last;
      const cpuSeconds = new Map<string, number>();
      last = { clock, cpuSeconds };
      samples.set(connection, { before, last });
      await mapInTurns(processes, (each) => cpuSeconds.set(each.identity, each.cpuSeconds ?? 0));
    }
    if (!before) return { processes, isAverage: processes.some((each) => each.cpuSeconds !== undefined) };
    const { cpuSeconds, clock: since } = before;
    await mapInTurns(processes, (process) => {
      const former = cpuSeconds.get(process.identity);
      if (former === undefined || process.cpuSeconds === undefined) return;
      process.cpuPercent = percent(process.cpuSeconds - former, clock - since);
    });
    return { processes, isAverage: false };
  };
}

/** With one decimal. */
export const percent = (part: number, whole: number): number =>
  whole > 0 ? Math.round((1000 * part) / whole) / 10 : 0;
