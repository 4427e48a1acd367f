import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { namesOfServices } from '#modules/velmora-ssh/agent/approval/known-programs.ts';
import { openFiles, openTexts, secretNames } from '#modules/velmora-ssh/agent/approval/places.ts';
import type { HostAccess } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { quoteForShell } from '#modules/velmora-ssh/quote-for-shell.ts';
import { furtherFolders } from '#modules/velmora-ssh/run-script.ts';
import { createClippedText } from './clipped-text.ts';
import { holdsHidden, secretText } from './hide-secrets.ts';
import { ChangedMeanwhile, type Outcome } from './tool.ts';

/** What start-up files of the user's shell print comes before it. */
const start = '\x1estart\n';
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

const tellsSecret = new RegExp(secretText, 'm');

/** Gives a script for what a look has started, which then runs outside. Empty: it may only look, too. "!" and a reason end it. */
export type Judge = (
  program: string[],
  tellsPasswords: (script: string) => Promise<boolean>,
) => Promise<string>;

/**
 * Runs what nobody was asked for. It begins in the home directory, wherever the user's start-up files lead, has no input
 * and no terminal, and ends with the time limit or the signal. It gets no more memory than reading needs, and where it
 * runs out all the same, that one goes first.
 *
 * With a judge the server's kernel lets it only look. Wanting more it throws `ChangedMeanwhile`: "writes /srv/app/x", or
 * "cannot" where the kernel doesn't help.
 */
export async function runLook(
  access: HostAccess,
  script: string,
  timeoutMs: number,
  signal: AbortSignal,
  judge?: Judge,
): Promise<Outcome> {
  const { connection, environment } = access;
  const output = createClippedText();
  const channel = await connection.exec(cleanly(judge ? '/usr/bin/perl -' : '/bin/sh', script));
  const { promise, resolve, reject } = Promise.withResolvers<Outcome>();
  const tellsPasswords = async (line: string) => {
    const { output, timedOut } = await runLook(access, line, timeoutMs, signal);
    return timedOut || holdsHidden(output) || tellsSecret.test(output) || output.includes(' left out ...]');
  };
  const timer = setTimeout(
    () => resolve({ output: output.toString(), exitCode: timedOutCode, timedOut: true }),
    timeoutMs,
  );

  let length = 0;
  const token = randomUUID();
  const message = new RegExp(`\\x1e${token} (\\? )?([^\\n]*)\n`, 'g');
  /** What may be the beginning of one. */
  let rest = '';
  let hasBegun = false;
  const finish = (exitCode: number | null) => {
    output.add(rest);
    if (hasBegun) resolve({ output: output.toString(), exitCode: exitCode ?? killedCode });
    else reject(new ChangedMeanwhile('cannot'));
  };
  const add = (text: string) => {
    hasBegun = true;
    output.add(text);
    length += text.length;
    if (length > mostOutput) finish(null);
  };
  channel.on('close', (code: number | null | undefined) => {
    if (code === undefined) reject(new Error('The connection closed while the command ran.'));
    else finish(code);
  });
  channel.on('error', reject);
  collect(channel, add);
  collect(channel.stderr, (text) => {
    const all = (rest + text).replace(message, (_, isQuestion, told) => {
      if (isQuestion) {
        const program = Buffer.from(told, 'hex').toString().split('\0');
        const answer = (script: string) => channel.write(`${Buffer.from(script).toString('hex')}\n`);
        judge?.(program, tellsPasswords).then(answer, () => answer(''));
      } else reject(new ChangedMeanwhile(told));
      return '';
    });
    const last = all.lastIndexOf('\x1e');
    const end = last < 0 || all.length - last > 10_000 ? all.length : last;
    rest = all.slice(end);
    add(all.slice(0, end));
  });
  if (!signal.aborted)
    channel.write(judge ? inPerl(script, environment, token, timeoutMs) : launcher(script, environment));
  try {
    return await unlessAborted(signal, promise);
  } finally {
    clearTimeout(timer);
    // Ends what still runs.
    channel.close();
  }
}

/**
 * Any other variable may be a password, or lead a program to parts of itself that somebody else may write to. With SHLVL
 * bash leaves the user's start-up files alone, and Debian's "psql" some settings that may include any file. Whoever listens while PostgreSQL is down would get a saved password.
 */
const variables =
  'HOME USER LOGNAME SHELL TERM TMPDIR TZ XDG_RUNTIME_DIR SSH_CLIENT SSH_CONNECTION KUBECONFIG DOCKER_HOST';
/** The names of the others only a command like this can ask for: to list them takes as long as many a look. */
const readsVariables = /\$|env|-v /i;
const cleanly = (program: string, script: string): string =>
  `exec /bin/sh -c 'exec /usr/bin/env -i ${variables.replace(/\w+/g, `\${$&+"$&=$$$&"}`)} SHLVL=1 PGHOST= PGPASSFILE=/nowhere velmora_path="$PATH" PATH="/usr/bin:/bin:${furtherFolders}:$PATH" ${readsVariables.test(script) ? 'velmora_names="$(/usr/bin/env | /usr/bin/cut -d= -f1)" ' : ''}${program}'`;
const variablesIn = (environment: Record<string, string>) =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => variables.split(' ').includes(name)));

/** Known programs end by themselves. */
const launcher = (script: string, environment: Record<string, string>): string => `cd
${exportsOf(variablesIn(environment))}printf '\\036start\\n'; printf '\\036start\\n' >&2
{
${expendable}${withFunctions(script)}
} </dev/null
exit
`;

/** For one that a look has started. Only a composition is found by the folder that it is in. */
export const launchedOutside = (script: string): string =>
  `${expendable}${/'docker' 'compose'/.test(script) ? '' : 'cd /\n'}${withFunctions(script)}`;

const withFunctions = (script: string): string =>
  [
    /\bsudo\b/.test(script) && sudoWithoutQuestion,
    /(^|[;&|{] )('(sudo|timeout|-n+|\d+s?)' )*'docker'/.test(script) &&
      leaveStopped('is-active docker.socket', 'docker'),
    /'resolvectl'/.test(script) && leaveStopped('is-enabled systemd-resolved', 'systemd-resolved'),
    /'docker' 'compose'/.test(script) && composeWithoutFiles,
    // They would send a saved password to whoever listens in place of their service.
    /'supervisorctl'/.test(script) && 'grep -qs "^serverurl=unix:///var/" /etc/supervisor/*.conf || exit 125',
    /'(mysql|mariadb)/.test(script) &&
      'stat -c %U /tmp/mysql.sock 2>&1 | grep -vwE "root|mysql|stat" && exit 125',
    // To ask it would start it. Programs of others can have that name, too.
    /'pm2'/.test(script) && 'grep -qs "^PM2 v" "/proc/$(cat ~/.pm2/pm2.pid)/cmdline" || exit 125',
    ...[...script.matchAll(/('sudo' [^;|&]*)?'kubectl' /g)].map(([, as = '']) => as + leaveDoubtfulCluster),
    script,
  ]
    .filter(Boolean)
    .join('\n');

const quoteForPerl = (text: string) => `'${text.replace(/[\\']/g, '\\$&')}'`;
const looker = readFileSync(new URL('look.pl', import.meta.url), 'utf8')
  .replace('__PATTERNS__', () =>
    [namesOfServices.source, openFiles, openTexts, secretText, secretNames].map(quoteForPerl).join(', '),
  )
  .replace(/^\s*(#.*)?\n/gm, '');

function inPerl(command: string, environment: Record<string, string>, token: string, limitMs: number) {
  const given = Object.entries(variablesIn(environment)).flat().map(quoteForPerl);
  // Where the user's start-up files put another shell in place, no line may mean something to that.
  return `print chr(30) . "start\\n"; print STDERR chr(30) . "start\\n"; $| = 1; alarm ${Math.ceil(limitMs / 1000) + 5};
%ENV = (%ENV, ${given.join(', ')});
$ENV{velmora_names} .= ' ' . ${quoteForPerl(Object.keys(environment).join(' '))};
my ($token, $outer, $command, $source) = ('${token}', '', pack('H*', '${Buffer.from(command).toString('hex')}'), <<'${token}');
${looker}${token}
eval $source;
die $@;
__END__
`;
}

export const exportsOf = (environment: Record<string, string>): string =>
  Object.entries(environment)
    .filter(([name]) => /^[A-Za-z_]\w*$/.test(name))
    .map(([name, value]) => `export ${name}=${quoteForShell(value)}\n`)
    .join('') + plainCharacters;

/** Where memory runs out all the same, it goes first. In the user's own places others may have put programs. */
const expendable = `{ echo 1000 >/proc/$$/oom_score_adj; ulimit -d ${mostMemory}; ulimit -t ${mostWork}; } 2>/dev/null
export PATH=/usr/bin:/bin:${furtherFolders}
`;

/**
 * Nobody is there to type a password. Where sudo asks for one all the same, that counts as a failed login, and after a
 * few of them some servers let the user in no more.
 */
export const sudoWithoutQuestion =
  'command -v sudo >/dev/null && sudo() { case $1 in -[ASKk]*) command sudo "$@";; *) command sudo -n "$@";; esac; };';

/** With 125 a program leaves it to the user, where the kernel helps. Docker would start with all containers. */
const leaveStopped = (isStarted: string, service: string) =>
  `systemctl -q ${isStarted} 2>/dev/null && ! systemctl -q is-active ${service} && echo 'To ask ${service} would start it.' >&2 && exit 125`;

/** While such a cluster, or the tunnel to it, is down, whoever listens in its place would get the user's token. */
const leaveDoubtfulCluster = `kubectl config view --minify 2>/dev/null | grep -q 'insecure-skip-tls-verify: true' &&
echo "The cluster's certificate isn't checked." >&2 && exit 125`;

/**
 * To look at the containers of a project "docker compose" loads all of its files, which may name any others, and shows
 * what it can't read in them. With the project's name it needs none, but that of podman takes those that lie here.
 */
const composeWithoutFiles = `docker() (
[ "$1" = compose ] || { command docker "$@"; exit; }
label=com.docker.compose.project name=none file=
shift
while getopts f: option; do cd "$(dirname "$OPTARG")" || exit 125; file="[ /,]$\{OPTARG##*/},"; done
shift $((OPTIND - 1))
case $1 in ls|version);; *) name=$(command docker ps -a --filter "label=$label.working_dir=$PWD" --format " {{.Label \\"$label.config_files\\"}}, {{.Label \\"$label\\"}}" | grep -e "$file" | sed 's/.* //;q');; esac
[ "$name" ] || { echo "No such project was started in $PWD." >&2; exit 125; }
cd /
command docker compose version >/dev/null || exit
command docker compose -p "$name" "$@"
)
`;

/**
 * Where a server has an encoding like GBK, a letter of the command could take the backslash behind it for a part of
 * itself, and what seems to stand in quotes would run.
 */
const plainCharacters = `case \${LC_ALL:-\${LC_CTYPE:-$LANG}} in *[Uu][Tt][Ff]*|C|POSIX|'');; *) export LC_ALL=C;; esac
`;

function collect(stream: NodeJS.ReadableStream, add: (text: string) => void): void {
  /** Null once the command has begun. */
  let before: string | null = '';
  stream.setEncoding('utf8').on('data', (text: string) => {
    if (before === null) return add(text);
    before = (before + text).slice(-100_000);
    const at = before.indexOf(start);
    if (at < 0) return;
    add(before.slice(at + start.length));
    before = null;
  });
}
