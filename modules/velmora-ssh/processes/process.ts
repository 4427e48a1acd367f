import type { ProcessDetail, ProcessState, ProcessSummary } from '#contract/ssh/processes.ts';

/** A process as the server tells it, without its relatives. */
export interface Process
  extends Omit<ProcessSummary, keyof ProcessTimes>,
    Omit<ProcessDetail, 'parentName' | 'directChildCount' | 'descendantCount' | keyof ProcessTimes> {
  /** Written only for those that are shown: a server may have tens of thousands. */
  times: () => ProcessTimes;
  /** Where it is known, `measureCPU` puts the present use in the place of the lifetime's. */
  cpuSeconds?: number;
}

export type ProcessTimes = Pick<ProcessDetail, 'startedAt' | 'elapsed' | 'cpuTime'>;

export interface ProcessList {
  /** Seconds on a clock of the server. */
  clock: number;
  processes: Process[];
}

export function summaryOf(process: Process): ProcessSummary {
  const { identity, pid, name, user, state, cpuPercent, memoryPercent, memoryBytes } = process;
  const { startedAt, elapsed } = process.times();
  return { identity, pid, name, user, state, startedAt, elapsed, cpuPercent, memoryPercent, memoryBytes };
}

export function detailOf(process: Process, all: Process[]): ProcessDetail {
  const children = Map.groupBy(all, ({ parentPid }) => parentPid);
  const direct = children.get(process.pid) ?? [];
  const descendants = new Set(direct);
  for (const { pid } of descendants) for (const child of children.get(pid) ?? []) descendants.add(child);
  const parentName = all.find(({ pid }) => pid === process.parentPid)?.name;
  const { identity: _, name: __, cpuSeconds: ___, times, ...facts } = process;
  return {
    ...facts,
    ...times(),
    ...(parentName && { parentName }),
    directChildCount: direct.length,
    descendantCount: descendants.size,
  };
}

export function processState(letter = ''): ProcessState {
  return states[letter] ?? 'unknown';
}

const states: Record<string, ProcessState> = {
  R: 'running',
  S: 'sleeping',
  D: 'waiting',
  U: 'waiting',
  T: 'stopped',
  t: 'stopped',
  Z: 'zombie',
  I: 'idle',
};

/** As "ps" writes it: 2-03:04:05. */
export function duration(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  const days = Math.floor(whole / 86_400);
  const time = [whole / 3600, whole / 60, whole].map((part, place) =>
    String(Math.floor(part) % (place === 0 ? 24 : 60)).padStart(2, '0'),
  );
  return `${days ? `${days}-` : ''}${time.join(':')}`;
}
