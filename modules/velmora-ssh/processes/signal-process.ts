import { failureWords } from '#contract/failure.ts';
import type { ServerToolActionResult } from '#contract/ssh/tool-result.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';

/**
 * Tries with the user's own rights, then with those that he has without a password. Looks whether it is still the same process
 * in the moment before.
 */
export async function signalProcess(
  connection: Connection,
  pid: number,
  identity: string,
  signal: 'TERM' | 'KILL',
): Promise<ServerToolActionResult> {
  const { stderr, exitCode } = await runScript(connection, script, [String(pid), identity, signal]);
  if (exitCode === gone || /no such process/i.test(stderr)) throw new Error(failureWords.processGone);
  if (exitCode === replaced) throw new Error(failureWords.processReplaced);
  if (exitCode === 0) return { success: true };
  const refused = {
    success: false,
    code: 'permission_denied',
    message: failureWords.permissionDenied,
  } as const;
  if (exitCode === noSudo) return refused;
  const asRoot = await runScript(connection, killAsRoot(pid, identity, signal, 'sudo -n'));
  if (asRoot.stdout.includes('has ended')) throw new Error(failureWords.processGone);
  if (asRoot.exitCode === 0) return { success: true };
  return { ...refused, terminalCommand: killAsRoot(pid, identity, signal) };
}

/**
 * A shell line for the user's terminal. Until he has typed his password the number may have gone to another process, so the
 * line looks once more itself.
 */
export function killAsRoot(pid: number, identity: string, signal: 'TERM' | 'KILL', sudo = 'sudo'): string {
  const [, ticks] = /^\d+ (\d+) /.exec(identity) ?? [];
  const isSame = ticks
    ? `grep -qE "[)] .( [0-9-]+){18} ${ticks} " /proc/${pid}/stat`
    : `LC_ALL=C TZ=UTC0 ps -o lstart= -p ${pid} | tr -s " " | grep -q "${identity.replace(/^\d+ /, '')}"`;
  return `${sudo} sh -c '${isSame} && kill -${signal} ${pid} || echo "PID ${pid} has ended."'`;
}

const gone = 3;
const replaced = 4;
const noSudo = 5;

// Builds the same identity as the lists of processes.
const script = `export LC_ALL=C TZ=UTC0
pid=$1 identity=$2 signal=$3
if [ -r /proc/self/stat ]; then
  stat=$(cat "/proc/$pid/stat") || exit ${gone}
  set -- \${stat##*) }
  found="$pid \${20} $(cat /proc/sys/kernel/random/boot_id)"
else
  start=$(ps -o lstart= -p "$pid") || exit ${gone}
  found="$pid "$(echo $start)
fi
[ "$found" = "$identity" ] || exit ${replaced}
kill -s "$signal" "$pid" && exit
command -v sudo >/dev/null || exit ${noSudo}
exit 1`;
