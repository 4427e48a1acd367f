import type { TerminalEncoding } from '#contract/ssh/connection.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { commandFailure, runScript } from '#modules/velmora-ssh/run-script.ts';
import { linuxProcesses, linuxScript } from './linux-processes.ts';
import type { Process, ProcessList } from './process.ts';
import { psProcesses, psScript } from './ps-processes.ts';

/** With a pid also that process's command line. */
export async function readProcesses(
  connection: Connection,
  encoding: TerminalEncoding,
  pid = 0,
): Promise<ProcessList> {
  const { stdout, stderr } = await runScript(connection, script, [String(pid)], { encoding });
  // Texts that programs choose themselves hold no such byte.
  const [ownPid, kind, ...facts] = stdout.split('\0');
  const read = { linux: linuxProcesses, ps: psProcesses }[kind ?? ''];
  if (!read) throw commandFailure(stderr);
  const { clock, processes } = await read(facts, pid);
  const isOwn = (each: Process) => [each.pid, each.parentPid].includes(Number(ownPid));
  return { clock, processes: processes.filter((each) => !isOwn(each)) };
}

// Linux tells more by itself than its "ps", which BusyBox has cut down to a few columns.
const script = `export LC_ALL=C
printf '%s\\0' $$
if [ -r /proc/self/stat ]; then ${linuxScript}
else ${psScript}
fi`;
