import { setTimeout as wait } from 'node:timers/promises';
import { type AgentHost, cutOff, type HostAccess } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import { createClippedText } from './clipped-text.ts';
import { encodeCommand } from './encode-command.ts';
import { exportsOf, findShell, killedCode, sudoWithoutQuestion } from './run-look.ts';
import { type Outcome, Stopped, ToolFailure } from './tool.ts';

/**
 * A command that the user has allowed. Half an installation can be worse than none, so it lives on the server alone:
 * in a session of its own, with what it says in a folder that only its user can read. Neither a time limit nor a lost
 * line nor the end of this process ends it. `id` finds it again.
 */
interface AllowedCommand {
  host: AgentHost;
  id: string;
}

/** Only the user ends it, and may be told that he can't: what sudo has started is often out of his reach. */
export class RunsOn extends Error {}

const cannotEnd = 'It could not be ended, and may still run on the server.';
const retryMs = 1000;
/** Beyond the time that the server itself takes. */
const patienceMs = 30_000;
/** The user waits for "Stop". */
const endMs = 10_000;

/**
 * Waits until it ends or the time is over, also over the next connections. With a command it begins first: in bash where
 * there is one, else in /bin/sh.
 */
export async function attend(
  allowed: AllowedCommand,
  seconds: number,
  signal: AbortSignal,
  command = '',
): Promise<Outcome> {
  /** Null: no connection was there yet. */
  let until: number | null = null;
  /** "Stop" is for all that the turn has begun, also while the model thinks. */
  const leave = (outcome: Outcome): Outcome => {
    const stopped = new Promise<'cancelled' | 'interrupted'>((resolve) => {
      signal.addEventListener('abort', async () => {
        if (signal.reason instanceof Stopped) resolve((await end(allowed)) ? 'cancelled' : 'interrupted');
      });
    });
    return { ...outcome, isRunning: true, stopped };
  };
  try {
    for (;;) {
      let line: AbortSignal | undefined;
      const left = until === null ? [] : [AbortSignal.timeout(secondsTo(until) * 1000 + patienceMs)];
      try {
        const outcome = await allowed.host.use(AbortSignal.any([signal, ...left]), (access, either) => {
          line = either;
          // With the next connection it is only looked for: a command like "reboot" must not begin twice.
          const unsent = until === null ? command : '';
          until ??= performance.now() + seconds * 1000;
          return look(access, allowed.id, secondsTo(until), unsent);
        });
        if (outcome.isRunning) return leave(outcome);
        forget(allowed);
        return outcome;
      } catch (error) {
        if (until === null) throw error;
        // By then it shows whether the line has failed, and not the command.
        await wait(retryMs, undefined, { signal });
        if (line && !line.aborted) throw error;
        if (!secondsTo(until)) return leave({ output: 'The connection is lost: it may have ended.' });
      }
    }
  } catch (error) {
    if (until !== null && signal.reason instanceof Stopped && !(await end(allowed, command)))
      throw new RunsOn(cannotEnd);
    throw error;
  }
}

/** Whenever the user wants it, also long after the turn. Gives what it has said. */
export async function endCommand(allowed: AllowedCommand, signal: AbortSignal): Promise<Outcome> {
  const { isRunning, output, exitCode } = await attend(allowed, 0, signal);
  if (isRunning && !(await end(allowed))) throw new RunsOn(cannotEnd);
  return { output, exitCode: isRunning ? killedCode : (exitCode ?? 0), isRunning: false };
}

const secondsTo = (time: number): number => Math.max(0, Math.ceil((time - performance.now()) / 1000));

async function look(
  { connection, encoding, environment }: HostAccess,
  id: string,
  seconds: number,
  command: string,
): Promise<Outcome> {
  const words = /\bsudo\b/.test(command) ? `${sudoWithoutQuestion} ${command}` : command;
  const script = `${exportsOf(environment)}${findShell}\n${findFolder}${begin}${watch}`;
  const timeout = seconds * 1000 + patienceMs;
  const args = [id, String(seconds), encodeCommand(words, encoding)];
  const { stdout, stderr } = await runScript(connection, script, args, { timeout, encoding });
  const [state = ''] = stdout.split('\n', 1);
  if (state === 'unknown')
    return { output: cutOff('The server knows nothing of this command.'), exitCode: 1, isRunning: false };
  if (!state) throw new ToolFailure(`The command could not begin: ${stderr.trim()}`);
  const output = createClippedText();
  output.add(withoutVariables(stdout.slice(state.length + 1), environment));
  const isRunning = state === 'running';
  return { output: output.toString(), isRunning, ...(!isRunning && { exitCode: Number(state) }) };
}

const runBeside = ({ host, id }: AllowedCommand, script: string, timeoutMs: number, onItsWay = '') =>
  host.use(AbortSignal.timeout(timeoutMs), ({ connection }) =>
    runScript(connection, findFolder + script, [id, onItsWay && 'yes']),
  );

/** What it has said is known here. If this fails, the system empties that place. */
const forget = (allowed: AllowedCommand): Promise<unknown> =>
  runBeside(allowed, 'find_folder "$1" && rm -rf "$folder"', patienceMs).catch(() => {});

/** Whether nothing of it runs any more. */
const end = (allowed: AllowedCommand, onItsWay?: string): Promise<boolean> =>
  runBeside(allowed, finish, endMs, onItsWay).then(
    ({ exitCode }) => exitCode === 0,
    () => false,
  );

/** In memory where the disk is full. Any user can fill the first two. */
const folders = `"\${TMPDIR:-/tmp}/velmora-command-$1" "/dev/shm/velmora-command-$1" "$HOME/.velmora-command-$1"`;
/** The number of a process may belong to another one after a restart. */
const findFolder = `
find_folder() {
for folder in ${folders}; do [ -O "$folder" ] && [ ! -L "$folder" ] && return; done
return 1
}
is_alive() {
read -r process <"$folder/process" && kill -0 "$process" && {
cat "/proc/$process/cmdline" || ps -o args= -p "$process"
} | grep -q "velmora-command-$1"
} 2>/dev/null
`;

/**
 * The command's text reaches it in a variable, as "pkill -f" would find it among the arguments. Of what it says the
 * first two megabytes stay, and the last two to four. A service that it leaves running can always write. Its exit code is a
 * link, which also fits on a full disk.
 */
const begin = `
if [ "$3" ] && ! find_folder "$1"; then
for folder in ${folders}; do
mkdir -m 700 "$folder" && echo >"$folder/new" && break
rm -rf "$folder"
done
[ -d "$folder" ] || exit
[ "$(command -v setsid)" ] || set -m
# Has an answer as soon as it has begun.
answer=$(velmora_command=$3 $(command -v setsid) "$shell" -c '
cd "$0" && echo $$ >process || exit
exec >/dev/null
{
(cd || cd /; exec "$1" -c "eval \\"unset velmora_command
\\$velmora_command\\"") 2>&1
ln -s $? code
} | {
while dd bs=4096 count=500 of=new; [ -s new ]; do
if [ -e first ]; then mv new last; else mv new first; fi
done
echo >all_said
exec cat >/dev/null
}
' "$folder" "$shell" </dev/null 2>/dev/null &)
fi
`;

const watch = `
find_folder "$1" || { echo unknown; exit; }
end=$(($(date +%s) + $2))
pause=.05
while [ ! -L "$folder/code" ] && is_alive "$1" && [ "$(date +%s)" -lt $end ]; do
sleep $pause 2>/dev/null || sleep 1
case $pause in .05) pause=.1;; .1) pause=.2;; *) pause=.5;; esac
done
state=137
is_alive "$1" && state=running
if [ -L "$folder/code" ]; then
for pause in .1 .2 .2; do [ -e "$folder/all_said" ] || sleep $pause; done
state=$(readlink "$folder/code")
fi
echo "$state"
cd "$folder"
said() { cat first last new 2>/dev/null; }
if [ "$(said | wc -c)" -gt 90000 ]; then said | head -c 45000; said | tail -c 45000; else said; fi
`;

/** Exits with 0 when nothing is left. */
const finish = `
# Where it is still on its way, it finds its place taken.
find_folder "$1" || { [ "$2" ] && mkdir -m 700 "$folder" && ln -s 0 "$folder/code"; } || exit 0
for pause in .1 .3 .6; do [ -L "$folder/code" ] || [ -e "$folder/process" ] || sleep $pause; done
is_alive "$1" || exit 0
# Not only its session: apt and sudo give what they start one of its own. What has ended stays until somebody asks for it.
has_ended() {
left=$({
for one in /proc/[0-9]*/stat; do read -r line <"$one" && echo "\${line%% *} \${line##*) }"; done
[ -d /proc/$$ ] || ps -A -o pid= -o stat= -o ppid= -o pgid=
} 2>/dev/null | awk -v known="$process $left" '
BEGIN { split(known, list); for (at in list) is[list[at]] }
$2 !~ /Z/ { parent[$1] = $3; if ($4 == list[1] || $5 == list[1]) is[$1] }
END {
do { more = 0; for (one in parent) if (!(one in is) && parent[one] in is) { is[one]; more = 1 } } while (more)
for (one in parent) if (one in is) printf "%s ", one
}') && [ ! "$left" ]
}
for signal in TERM KILL; do
for right in '' 'sudo -n'; do
has_ended && break 2
$right kill -$signal $left
for pause in .1 .2 .3 .4; do has_ended || sleep $pause; done
done
done
has_ended || exit 1
rm -rf "$folder"
exit 0
`;

const secretVariable = /pass|secret|token|key|auth|cred|pwd/i;

/** The user's variables may hold tokens. The model gets their names in place of them. */
function withoutVariables(output: string, environment: Record<string, string>): string {
  return Object.entries(environment)
    .filter(([name, value]) => secretVariable.test(name) && value.length > 3)
    .reduce((text, [name, value]) => text.replaceAll(value, `$${name}`), output);
}
