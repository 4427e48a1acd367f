import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import { percent } from './measure-cpu.ts';
import { duration, type Process, type ProcessList, processState } from './process.ts';

/**
 * A few programs that read everything at once: one for each process would load the server. The time is the start of one of
 * them, since a container's own "uptime" may begin later than the clock of its processes.
 */
export const linuxScript = `
  cd /proc
  owners=$(grep -sH -e '^Uid:' -e '^VmRSS:' [0-9]*/status)
  uids=$(printf '%s\\n' "$owners" | sed -n 's/.*:Uid:[[:space:]]*[0-9]*[[:space:]]*\\([0-9]*\\).*/\\1/p' | sort -u)
  printf '%s\\0' linux "$(cat sys/kernel/random/boot_id)" "$(cut -d " " -f 22 self/stat)" "$(sed -n 's/^btime //p' stat)" \\
    "$(getconf CLK_TCK || echo 100)" "$(sed -n 's/^MemTotal:[^0-9]*\\([0-9]*\\).*/\\1/p' meminfo)" \\
    "$(getent passwd $uids || cat /etc/passwd)" "$owners" "$(cat [0-9]*/stat)"
  cat "$1/cmdline"`;

export async function linuxProcesses(facts: string[], wantedPid: number): Promise<ProcessList> {
  const [bootId, now, bootTime, ticks, memory, users = '', owners = '', stats = '', ...command] = facts;
  const perSecond = Number(ticks);
  const clock = Number(now) / perSecond;
  const names = new Map(
    users.split('\n').map((line) => {
      const [name, , id] = line.split(':', 3);
      return [id, name];
    }),
  );
  const ownerIds = new Map<string | undefined, string | undefined>();
  const kilobytes = new Map<string | undefined, number>();
  await mapInTurns(owners.matchAll(ownerLine), ([, pid, ownerId, size]) => {
    if (ownerId) ownerIds.set(pid, ownerId);
    else kilobytes.set(pid, Number(size));
  });

  const processes = await mapInTurns(
    stats.matchAll(statLine),
    ([, pid = '', name = '', rest = '']): Process | null => {
      const ownerId = ownerIds.get(pid);
      if (!ownerId) return null; // started while we looked
      const [state, parentPid, , , terminal, , , , , , , user, system, , , priority, nice, , , start, size] =
        rest.split(' ', 21);
      const sinceBoot = Number(start) / perSecond;
      const cpuSeconds = (Number(user) + Number(system)) / perSecond;
      const tty = terminalName(Number(terminal));
      return {
        identity: `${pid} ${start} ${bootId}`,
        pid: Number(pid),
        name,
        user: names.get(ownerId) ?? ownerId,
        state: processState(state),
        times: () => ({
          startedAt: bootTime ? Math.round(1000 * (Number(bootTime) + sinceBoot)) : 0,
          elapsed: duration(clock - sinceBoot),
          cpuTime: duration(cpuSeconds),
        }),
        // The first moments of a process say little.
        cpuPercent: percent(cpuSeconds, Math.max(1, clock - sinceBoot)),
        memoryPercent: percent(kilobytes.get(pid) ?? 0, Number(memory)),
        memoryBytes: (kilobytes.get(pid) ?? 0) * 1024,
        parentPid: Number(parentPid),
        rawState: state ?? '',
        ...(tty && { tty }),
        priority: Number(priority),
        nice: Number(nice),
        virtualMemoryBytes: Number(size),
        command: Number(pid) === wantedPid ? command.join(' ').trim() : '',
        cpuSeconds,
      };
    },
  );
  return { clock, processes };
}

const ownerLine = /^(\d+)\/status:(?:Uid:\s*\d+\s+(\d+)|VmRSS:\s*(\d+))/gm;

/** A program names itself, also ") S 1" or with a line feed; the long row of numbers it can't imitate. */
const statLine = /^(\d+) \(([\s\S]{0,64}?)\) (\S(?: -?\d+){30,100})$/gm;

/** The kernel numbers terminals by their driver and place. */
function terminalName(number: number): string {
  const driver = (number >> 8) & 0xfff;
  const place = (number & 0xff) | ((number >>> 12) & 0xfff00);
  if (driver >= 136 && driver < 144) return `pts/${(driver - 136) * 256 + place}`;
  return driver === 4 ? `tty${place}` : '';
}
