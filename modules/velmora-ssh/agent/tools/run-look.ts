import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { StringDecoder } from 'node:string_decoder';
import { openFiles, secretNames } from '#modules/velmora-ssh/agent/approval/places.ts';
import type { Look } from '#modules/velmora-ssh/agent/approval/read-look.ts';
import type { HostAccess } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { quoteForShell } from '#modules/velmora-ssh/quote-for-shell.ts';
import { furtherFolders } from '#modules/velmora-ssh/run-script.ts';
import { createClippedText } from './clipped-text.ts';
import { secretForms } from './hide-secrets.ts';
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
/** In characters. Nobody reads on for ever, and the line to a phone is thin. */
const mostOutput = 20_000_000;
/** As `timeout` has it. */
const timedOutCode = 124;
const killedCode = 137;

/** In its own words, in English. The command itself may be allowed all the same. */
const sudoRefused = /^sudo: (a password|a terminal|no tty)|not in the sudoers|not allowed to/m;

/** A command that the kernel let look, and that wanted more. */
export class MoreThanLook extends Error {
  /** "cannot": this server's kernel doesn't help. Else a word and what it was about: "writes /srv/app/x". */
  readonly reason: string;

  constructor(reason: string) {
    super(reason);
    this.reason = reason;
  }
}

/**
 * Runs what nobody was asked for. It begins in the home directory, wherever the user's start-up files lead, has no input
 * and no terminal, and ends with the time limit or the signal. It gets no more memory than reading needs, and where it
 * runs out all the same, that one goes first. Throws `MoreThanLook`.
 */
export async function runLook(
  { connection, environment }: HostAccess,
  look: Look,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<Outcome> {
  const output = createClippedText();
  const { alone, script } = look;
  const channel = await connection.exec(
    alone === undefined
      ? 'exec /bin/sh'
      : 'exec /usr/bin/env -u LD_PRELOAD -u LD_LIBRARY_PATH /usr/bin/perl -',
  );
  const { promise, resolve, reject } = Promise.withResolvers<Outcome>();
  const cancel = () => reject(signal.reason);
  const timer = setTimeout(() => {
    // It may be on its way to a change. Allowed, it goes on.
    if (look.needsKernel) reject(new MoreThanLook('takes longer'));
    else resolve({ output: output.toString(), exitCode: timedOutCode, timedOut: true });
  }, timeoutMs);

  let exitCode: number | undefined;
  let length = 0;
  let complaint = '';
  const token = randomUUID();
  let hasBegun = false;
  let reason: string | undefined;
  const finish = () => {
    if (reason || !hasBegun) reject(new MoreThanLook(reason ?? 'cannot'));
    if (/\blook root /.test(look.script) && sudoRefused.test(complaint))
      reject(new MoreThanLook('starts sudo'));
    else if (/^RTNETLINK answers: Operation not permitted/m.test(complaint))
      reject(new MoreThanLook('changes networks'));
    else resolve({ output: output.toString(), exitCode: exitCode ?? killedCode });
  };
  const add = (text: string) => {
    hasBegun = true;
    output.add(text);
    length += text.length;
    if (length > mostOutput) finish();
  };
  channel.on('exit', (code: number | null) => {
    exitCode = code ?? killedCode;
    // Why the kernel's part ended it may come after that, and leaves nothing running that holds the channel open.
    if (!look.needsKernel) setTimeout(finish, lingerMs).unref();
  });
  channel.on('close', () => {
    if (exitCode === undefined) reject(new Error('The connection closed while the command ran.'));
    else finish();
  });
  channel.on('error', reject);
  collect(channel, add);
  collect(channel.stderr, (text) => {
    complaint = (complaint + text).slice(-10_000);
    reason = new RegExp(`\\x1e${token} (.*)\n`).exec(complaint)?.[1];
    // What stands alone ends by itself.
    if (reason && alone === undefined) finish();
    add(text);
  });
  signal.addEventListener('abort', cancel);
  if (signal.aborted) cancel();
  else {
    const start =
      alone === undefined ? launcher(script, environment, token) : inPerl(alone, environment, token);
    channel.write(start);
  }
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
    // Ends what still runs.
    channel.close();
  }
}

function launcher(script: string, environment: Record<string, string>, token: string): string {
  const functions = [
    /\blook /.test(script) && lookFunction,
    /\bsudo\b/.test(script) && sudoWithoutQuestion,
    /\bdocker\b/.test(script) && leaveDockerStopped,
    /\bcompose\b/.test(script) && composeWithoutFiles,
  ];
  // Debian's "psql" else looks into the settings of the server, which may include any file, and repeats it.
  const variables = { ...environment, PGHOST: '', velmora_look: token };
  return `set -- ${quoteForShell([...functions, script].filter(Boolean).join('\n'))}
cd
${exportsOf(variables)}${expendable}${guard(/\bsudo\b/.test(script) ? 'sudo -n pkill -$1 -s $job || ' : '')}`;
}

const quoteForPerl = (text: string) => `'${text.replace(/[\\']/g, '\\$&')}'`;
const looker = readFileSync(new URL('look.pl', import.meta.url), 'utf8')
  .replace('__PATTERNS__', () => [openFiles, secretNames, secretForms].map(quoteForPerl).join(', '))
  .replace(/^\s*(#.*)?\n/gm, '');

function inPerl(command: string, environment: Record<string, string>, token: string): string {
  const variables = Object.entries(environment).flat().map(quoteForPerl);
  return `print "\\x1estart\\n"; print STDERR "\\x1estart\\n"; $| = 1;
%ENV = (%ENV, ${variables.join(', ')});
my ($token, $trusted, $command) = ('${token}', '', ${quoteForPerl(command)});
${looker}
__END__
`;
}

/**
 * Takes "root" or "user", a program that shows nothing of what it reads, and the command. Sudo keeps no open file but
 * these. Nothing stands among arguments, as anybody sees them.
 */
const lookFunction = `look() {
as=
[ "$1" = user ] || [ "$(id -u)" = 0 ] || as='LC_ALL=C sudo -n'
[ -d /proc/$$/fd ] && [ -x "$(command -v perl)" ] || { printf '\\036%s cannot\\n' "$velmora_look" >&2; return 125; }
sh -c "$as"' perl "/proc/$$/fd/9"' 9<<__look__
my (\\$token, \\$trusted, \\$command) = ('$velmora_look', '$2', <<'$velmora_look');
$3
$velmora_look
${looker.replace(/[\\$`]/g, '\\$&')}__look__
}`;

export const exportsOf = (environment: Record<string, string>): string =>
  Object.entries(environment)
    .filter(([name]) => /^[A-Za-z_]\w*$/.test(name))
    .map(([name, value]) => `export ${name}=${quoteForShell(value)}\n`)
    .join('') + plainCharacters;

/**
 * Where memory runs out all the same, it goes first. Java shows the options that it finds in its variables, passwords
 * too, bash would read the user's start-up files, and Redis would get its password, or whoever listens in its place.
 * Where the user has his own programs others may have put some, and parts of programs.
 */
const expendable = `{ echo 1000 >/proc/$$/oom_score_adj; ulimit -d ${mostMemory}; ulimit -t ${mostWork}; } 2>/dev/null
export SHLVL=1 PATH=/usr/bin:/bin:${furtherFolders}
unset BASH_ENV CDPATH LD_LIBRARY_PATH LD_PRELOAD REDISCLI_AUTH JAVA_TOOL_OPTIONS JDK_JAVA_OPTIONS _JAVA_OPTIONS
`;

/**
 * Nobody is there to type a password. Where sudo asks for one all the same, that counts as a failed login, and after a
 * few of them some servers let the user in no more.
 */
export const sudoWithoutQuestion =
  'command -v sudo >/dev/null && sudo() { case $1 in -[AS]*) command sudo "$@";; *) command sudo -n "$@";; esac; };';

/** Who asks it anything would start it, with all containers that the user has stopped. */
const leaveDockerStopped = `systemctl -q is-active docker.socket 2>/dev/null && ! systemctl -q is-active docker.service &&
echo 'Docker is stopped, and to ask it would start it.' >&2 && exit 1`;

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
 * Runs $1 in a session of its own. The end of the input, which stays open as long as somebody wants the command, ends
 * all in it: also where the server knows no signals, and when this machine is gone. `timeout` makes a further group.
 */
const guard = (behindSudo: string) => `{
exec 3<&0
printf '\\036start\\n'; printf '\\036start\\n' >&2
${findShell}
finish() { ${behindSudo}pkill -$1 -s $job; kill -$1 -$job; }
velmora_command=$1 $(command -v setsid) "$shell" -c 'eval "unset velmora_command
$velmora_command"' </dev/null 3<&- &
job=$!
{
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
