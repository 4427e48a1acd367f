import { StringDecoder } from 'node:string_decoder';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { quoteForShell } from '#modules/velmora-ssh/quote-for-shell.ts';
import { furtherFolders } from '#modules/velmora-ssh/run-script.ts';
import { createClippedText } from './clipped-text.ts';
import type { Outcome } from './tool.ts';

/** What start-up files of the user's shell print comes before it. */
const start = '\x1estart\n';
/** A program that the command leaves running in the background may hold the channel open. */
const lingerMs = 500;
/** Kilobytes, for a program of an expendable command. */
const mostMemory = 2_000_000;
/** Seconds of work. Where sudo allows no `pkill`, nothing else ends what a program behind it has started. */
const mostWork = 100;
/** Models write for bash. */
export const findShell = 'shell=$(command -v bash || command -v sh)';
/** As `timeout` has it. */
const timedOutCode = 124;
const killedCode = 137;

/**
 * Runs a command as it stands: in bash where there is one, else in /bin/sh. It begins in the home directory, wherever
 * the user's start-up files lead, has no input and no terminal, and ends with the time limit or the signal. An
 * expendable one gets no more memory than reading needs, and where it runs out all the same, that one goes first.
 */
export async function runShellCommand(
  connection: Connection,
  command: string,
  environment: Record<string, string>,
  timeoutMs: number,
  signal: AbortSignal,
  isExpendable = false,
): Promise<Outcome> {
  const output = createClippedText();
  const channel = await connection.exec('exec /bin/sh');
  const { promise, resolve, reject } = Promise.withResolvers<Outcome>();
  const cancel = () => reject(signal.reason);
  const timer = setTimeout(() => {
    resolve({ output: output.toString(), exitCode: timedOutCode, timedOut: true });
  }, timeoutMs);

  let exitCode: number | undefined;
  const finish = () => resolve({ output: output.toString(), exitCode: exitCode ?? killedCode });
  channel.on('exit', (code: number | null) => {
    exitCode = code ?? killedCode;
    setTimeout(finish, lingerMs).unref();
  });
  channel.on('close', () => {
    if (exitCode === undefined) reject(new Error('The connection closed while the command ran.'));
    else finish();
  });
  channel.on('error', reject);
  collect(channel, output.add);
  collect(channel.stderr, output.add);
  signal.addEventListener('abort', cancel);
  if (signal.aborted) cancel();
  else channel.write(launcher(command, environment, isExpendable));
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
    // Ends what still runs.
    channel.close();
  }
}

function launcher(command: string, environment: Record<string, string>, isExpendable: boolean): string {
  const watch = isExpendable && /(?<!-)\bsort\b/.test(command) ? leaveRoom : '';
  const composes = isExpendable && /\bcompose\b/.test(command);
  const hasSudo = /\bsudo\b/.test(command);
  const words = `${hasSudo ? `${sudoWithoutQuestion} ` : ''}${composes ? composeWithoutFiles : ''}${command}`;
  return `set -- ${quoteForShell(words)}
cd
PATH=$PATH:${furtherFolders}
${exportsOf(environment)}${isExpendable ? expendable : ''}${watch && 'export TMPDIR="$(mktemp -d)"\n'}${guard(watch, isExpendable && hasSudo ? 'sudo -n pkill -$1 -s $job || ' : '')}`;
}

/** The look for links needs just the same, as patterns stand for other files in another encoding. */
export const exportsOf = (environment: Record<string, string>): string =>
  Object.entries(environment)
    .filter(([name]) => /^[A-Za-z_]\w*$/.test(name))
    .map(([name, value]) => `export ${name}=${quoteForShell(value)}\n`)
    .join('') + plainCharacters;

/**
 * For a shell that goes into folders of others: it takes no programs from there, and no parts of programs. The "shims"
 * of tools like asdf start what the settings of a folder name. Nor does it read the user's start-up files, as bash does
 * behind a login, which could set these variables again. It gets no more memory than reading needs.
 */
export const trustNoFolder = `{ ulimit -d ${mostMemory}; ulimit -t ${mostWork}; } 2>/dev/null
unset BASH_ENV
export SHLVL=1
case :$PATH: in *:[!/]*) PATH=/usr/bin:/bin:${furtherFolders};; esac
case $1:$PATH: in *cd*/shims:*) PATH=/usr/bin:/bin:${furtherFolders};; esac
for list in LD_LIBRARY_PATH PYTHONPATH PERL5LIB KUBECONFIG; do
eval "case :\\$$list: in *:[!/]*) unset $list;; esac"
done`;

/** Where memory runs out all the same, it goes first. Java shows the options that it finds in its variables, passwords too. */
const expendable = `{ echo 1000 >/proc/$$/oom_score_adj; } 2>/dev/null
${trustNoFolder}
unset JAVA_TOOL_OPTIONS JDK_JAVA_OPTIONS _JAVA_OPTIONS
`;

/**
 * Nobody is there to type a password. Where sudo asks for one all the same, that counts as a failed login, and after a
 * few of them some servers let the user in no more.
 */
export const sudoWithoutQuestion =
  'command -v sudo >/dev/null && sudo() { case $1 in -[AS]*) command sudo "$@";; *) command sudo -n "$@";; esac; };';

/**
 * To look at the containers of a project "docker compose" loads all of its files, which may name any others, and shows
 * what it can't read in them. With the project's name it needs none, but that of podman takes those that lie here.
 */
const composeWithoutFiles = `docker() (
[ "$1" = compose ] || { command docker "$@"; exit; }
label=com.docker.compose.project name=none
case $2 in ls|version);; *) name=$(command docker ps -a --filter "label=$label.working_dir=$PWD" --format "{{.Label \\"$label\\"}}" | head -n 1);; esac
[ "$name" ] || { echo "No project was started in $PWD." >&2; exit 1; }
shift
cd / && command docker compose -p "$name" "$@"
)
`;

/**
 * Where a server has an encoding like GBK, a letter of the command could take the backslash behind it for a part of
 * itself, and what seems to stand in quotes would run.
 */
const plainCharacters = `case \${LC_ALL:-\${LC_CTYPE:-$LANG}} in *[Uu][Tt][Ff]*|C|POSIX|'');; *) export LC_ALL=C;; esac
`;

/**
 * "sort" keeps on the disk what has no room in memory, and a short script can write more than the disk has. Where it is
 * killed as memory runs out, all of it would stay there.
 */
const leaveRoom = `{
room() { df -Pk "\${TMPDIR:-/tmp}" | awk 'END { print $4 }'; }
half=$(($(room) / 2))
while sleep 1 && kill -0 $job; do [ "$(room)" -ge $half ] || finish TERM; done
rm -rf "$TMPDIR"
} >/dev/null 2>&1 3<&- &
`;

/**
 * Runs $1 in a session of its own. The end of the input, which stays open as long as somebody wants the command, ends
 * all in it: also where the server knows no signals, and when this machine is gone. `timeout` makes a further group.
 */
const guard = (watch: string, behindSudo: string) => `{
exec 3<&0
printf '\\036start\\n'; printf '\\036start\\n' >&2
${findShell}
finish() { ${behindSudo}pkill -$1 -s $job; kill -$1 -$job; }
$(command -v setsid) "$shell" -c "$1" </dev/null 3<&- &
job=$!
${watch}{
trap '' TERM HUP
read -r _ <&3
finish TERM || kill -TERM -$$ || kill -TERM $job
sleep 2
finish KILL
} >/dev/null 2>&1 &
guard=$!
wait $job 2>/dev/null
code=$?
kill -KILL $guard
exit $code
}
`;

function collect(stream: NodeJS.ReadableStream, add: (text: string) => void): void {
  const decoder = new StringDecoder('utf8');
  /** Null once the command has begun. */
  let before: string | null = '';
  stream.on('data', (bytes: Buffer) => {
    const text = decoder.write(bytes);
    if (before === null) return add(text);
    before = (before + text).slice(-100_000);
    const at = before.indexOf(start);
    if (at < 0) return;
    add(before.slice(at + start.length));
    before = null;
  });
}
