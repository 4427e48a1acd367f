import { setTimeout } from 'node:timers/promises';
import { failureWords } from '#contract/failure.ts';
import type { ProcessCalls } from '#contract/ssh/processes.ts';
import type { Sessions } from '#modules/velmora-ssh/session.ts';
import { measureCPU, shortestSpan } from './measure-cpu.ts';
import { detailOf, summaryOf } from './process.ts';
import { readProcesses } from './read-processes.ts';
import { signalProcess } from './signal-process.ts';

/** A phone shows no more; a server may have tens of thousands. */
const mostProcesses = 1000;

export function createProcessCalls(sessions: Sessions): ProcessCalls {
  const measure = measureCPU();

  async function read(sessionId: string, pid?: number) {
    const connection = sessions.findConnection(sessionId);
    return measure(connection, await readProcesses(connection, sessions.find(sessionId).encoding, pid));
  }

  return {
    async getProcessOverview(sessionId, sort, order) {
      let look = await read(sessionId);
      if (sort === 'cpu' && look.isAverage) {
        // What has run wild just now may have been quiet for months.
        await setTimeout(1000 * shortestSpan);
        look = await read(sessionId);
      }
      const all = look.processes;
      const key = sort === 'cpu' ? 'cpuPercent' : 'memoryBytes';
      const direction = order === 'asc' ? 1 : -1;
      const processes = [...all]
        .sort((a, b) => direction * (a[key] - b[key]) || a.pid - b.pid)
        .slice(0, mostProcesses)
        .map(summaryOf);
      return { total: all.length, processes };
    },
    async getProcessDetail(sessionId, pid, identity) {
      const { processes: all } = await read(sessionId, pid);
      const process = all.find((each) => each.pid === pid);
      if (!process) throw new Error(failureWords.processGone);
      if (process.identity !== identity) throw new Error(failureWords.processReplaced);
      return detailOf(process, all);
    },
    async signalProcess(sessionId, pid, identity, signal) {
      return signalProcess(sessions.findConnection(sessionId), pid, identity, signal);
    },
  };
}
