import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import { duration, type Process, type ProcessList, processState } from './process.ts';

/**
 * For macOS and the BSDs. Only columns that all of them have; the last two may hold spaces. The server's own time has an hour
 * twice a year that comes twice, or never.
 */
export const psScript = `
  export TZ=UTC0
  printf '%s\\0' ps "$(date '+%a %b %d %T %Y')" "$(ps -A -o pid= -o ppid= -o user= -o state= -o tty= \\
    -o nice= -o pri= -o pcpu= -o pmem= -o rss= -o vsz= -o time= -o lstart= -o comm=)"
  [ "$1" = 0 ] || ps -ww -o args= -p "$1"`;

export async function psProcesses(
  [date = '', table = '', ...command]: string[],
  wantedPid: number,
): Promise<ProcessList> {
  const clock = seconds(date);
  const processes = await mapInTurns(table.split('\n'), (line): Process | null => {
    const [, columns = '', start = '', path = ''] = row.exec(line) ?? [];
    if (!columns) return null;
    const [pid, parentPid, user, state, tty, nice, priority, cpu, memory, resident, size, cpuTime] = columns
      .trim()
      .split(/\s+/);
    const began = start.replace(/\s+/g, ' ');
    const startedAt = seconds(began);
    return {
      identity: `${pid} ${began}`,
      pid: Number(pid),
      name: path.slice(path.lastIndexOf('/') + 1),
      user: user ?? '',
      state: processState(state?.[0]),
      times: () => ({
        startedAt: 1000 * startedAt || 0,
        elapsed: duration(clock - startedAt),
        cpuTime: cpuTime ?? '',
      }),
      cpuPercent: Number(cpu),
      memoryPercent: Number(memory),
      memoryBytes: Number(resident) * 1024,
      parentPid: Number(parentPid),
      rawState: state ?? '',
      ...(tty && !/^[?-]+$/.test(tty) && { tty }),
      priority: Number(priority),
      nice: Number(nice),
      virtualMemoryBytes: Number(size) * 1024,
      command: Number(pid) === wantedPid ? command.join(' ').trim() : '',
    };
  });
  return { clock, processes };
}

// Each blank can be matched in one way only: a line that doesn't fit would else take hours.
const row = /^\s*((?:\S+\s+){12})([A-Z]\w\w [A-Z]\w\w +\d+ [\d:]{8} \d{4})\s+(.*)$/s;

/** What is longer is no time, and takes long to read. */
const seconds = (time: string) => Date.parse(`${time.trim().slice(0, 40)} UTC`) / 1000;
