import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { failureWords } from '#contract/failure.ts';
import { quoteForShell } from '#contract/quote-for-shell.ts';
import type { TerminalEncoding } from '#contract/ssh/connection.ts';
import { namesOfServices } from '#modules/velmora-ssh/agent/approval/known-programs.ts';
import {
  openFiles,
  openTexts,
  passwordWords,
  projectsInUsr,
  secretNames,
} from '#modules/velmora-ssh/agent/approval/places.ts';
import type { HostAccess } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { terminate } from '#modules/velmora-ssh/connection/ssh2-internals.ts';
import { furtherFolders } from '#modules/velmora-ssh/run-script.ts';
import { startReader } from '#modules/velmora-ssh/start-reader.ts';
import { createTextDecoder, decodeText, encodeText } from '#modules/velmora-ssh/terminal/text-encoding.ts';
import { createClippedText } from './clipped-text.ts';
import { encodeCommand } from './encode-command.ts';
import { secretText } from './hide-secrets.ts';
import { ChangedMeanwhile, type Outcome } from './tool.ts';

/** What start-up files of the user's shell print comes before it. */
const start = '\x1estart\n';
/** Models write for bash. */
export const findShell = 'shell=$(command -v bash || command -v sh)';
/** In characters. Nobody reads on for ever, and the line to a phone is thin. */
const mostOutput = 20_000_000;
export const killedCode = 137;
/** Where its line is lost without a word. */
const mostSeconds = 3600;

/** What becomes of a program that a look has started. */
export type Verdict =
  /** Outside, by a script. */
  | { run: string }
  /** It may only look, too. */
  | { look: true }
  /** The same, but it reads all of its project. */
  | { trust: true }
  /** The user has to allow all of it, for this reason. */
  | { end: string };

/**
 * Runs what nobody was asked for, and adds what it says to `output`. It begins in the home directory, wherever the user's
 * start-up files lead, has no input and no terminal, and ends with the signal. It gets no more memory than reading needs,
 * and where it runs out all the same, that one goes first.
 *
 * With a judge the server's kernel lets it only look. Wanting more it throws `ChangedMeanwhile`: "writes /srv/app/x", or
 * "cannot" where the kernel doesn't help.
 */
export async function runLook(
  { connection, encoding, environment }: HostAccess,
  script: string,
  signal: AbortSignal,
  output = createClippedText(),
  judge?: (program: string[]) => Promise<Verdict>,
): Promise<Outcome> {
  const command = encodeCommand(script, encoding);
  const unable = () => new ChangedMeanwhile(judge ? 'cannot' : 'cannot be tried first');
  const program = cleanly(judge ? '/usr/bin/perl -' : '/bin/sh', script);
  const channel = await startReader(connection, program).catch((error) => {
    throw error.message === failureWords.noShell ? unable() : error;
  });
  const { promise, resolve, reject } = Promise.withResolvers<Outcome>();
  let length = 0;
  const token = randomUUID();
  const message = new RegExp(`\\x1e${token} (\\? )?([^\\n]*)\n`, 'g');
  /** What may be the beginning of one. */
  let rest = '';
  let hasBegun = false;
  const finish = (exitCode: number | null) => {
    output.add(rest);
    if (hasBegun) resolve({ output: output.toString(), exitCode: exitCode ?? killedCode });
    else reject(unable());
  };
  const add = (text: string) => {
    hasBegun = true;
    output.add(text);
    length += text.length;
    if (length <= mostOutput) return;
    // Its last lines would pass for the end of a log.
    output.add('\n[Ended here, as it says too much. There is more.]');
    finish(null);
  };
  channel.on('close', (code: number | null | undefined) => {
    if (code === undefined) reject(new Error('The connection closed while the command ran.'));
    else finish(code);
  });
  channel.on('error', reject);
  collect(channel, encoding, add);
  collect(channel.stderr, encoding, (text) => {
    const all = (rest + text).replace(message, (_, isQuestion, told) => {
      if (isQuestion) {
        const program = decodeText(Buffer.from(told, 'hex'), encoding).split('\0');
        judge?.(program)
          .catch((): Verdict => ({ look: true }))
          .then((verdict) => {
            const [[answer, text]] = Object.entries(verdict) as [[string, string | true]];
            channel.write(`${answer} ${encodeText(String(text), encoding).toString('hex')}\n`);
          });
      } else reject(new ChangedMeanwhile(told));
      return '';
    });
    const last = all.lastIndexOf('\x1e');
    const end = last < 0 || all.length - last > 10_000 ? all.length : last;
    rest = all.slice(end);
    add(all.slice(0, end));
  });
  if (!signal.aborted)
    channel.write(
      judge ? inPerl(command, environment, token) : encodeText(inShell(script, environment, token), encoding),
    );
  try {
    return await unlessAborted(signal, promise);
  } finally {
    // Ends what still runs. Beside a judge, the look does that by itself.
    if (!judge) terminate(connection.client, channel);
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

/** For known programs alone. What has to hold for them may not: then it is left to the user. */
const inShell = (script: string, environment: Record<string, string>, token: string): string => `cd
${exportsOf(variablesIn(environment))}printf '\\036start\\n'; printf '\\036start\\n' >&2
leave() { printf '\\036${token} %s\\n' "$1" >&2; exit 125; }
{
${script}
} </dev/null
exit
`;

const quoteForPerl = (text: string) => `'${text.replace(/[\\']/g, '\\$&')}'`;
/** A server may hold files in either encoding. */
const inGBK = passwordWords.replace(/[^\0-\x7f]/gu, (letter) =>
  encodeText(letter, 'gbk').toString('hex').replace(/../g, '\\x$&'),
);
const looker = readFileSync(new URL('look.pl', import.meta.url), 'utf8')
  .replace('__PATTERNS__', () =>
    [namesOfServices.source, openFiles, openTexts, secretText, secretNames, projectsInUsr]
      .map((pattern) => quoteForPerl(pattern.replaceAll(passwordWords, `${passwordWords}|${inGBK}`)))
      .join(', '),
  )
  .replace(/^\s+/gm, '')
  .replace(/^#.*\n/gm, '');

function inPerl(command: Buffer, environment: Record<string, string>, token: string) {
  const given = Object.entries(variablesIn(environment)).flat().map(quoteForPerl);
  // Where the user's start-up files put another shell in place, no line may mean something to that.
  return `print chr(30) . "start\\n"; print STDERR chr(30) . "start\\n"; $| = 1; alarm ${mostSeconds};
%ENV = (%ENV, ${given.join(', ')});
$ENV{velmora_names} .= ' ' . ${quoteForPerl(Object.keys(environment).join(' '))};
my ($token, $outer, $command, $source) = ('${token}', '', pack('H*', '${command.toString('hex')}'), <<'${token}');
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

/**
 * Nobody is there to type a password. Where sudo asks for one all the same, that counts as a failed login, and after a
 * few of them some servers let the user in no more.
 */
export const sudoWithoutQuestion =
  'command -v sudo >/dev/null && sudo() { case $1 in -[ASKk]*) command sudo "$@";; *) command sudo -n "$@";; esac; };';

/**
 * Where a server has an encoding like GBK, a letter of the command could take the backslash behind it for a part of
 * itself, and what seems to stand in quotes would run.
 */
const plainCharacters = `case \${LC_ALL:-\${LC_CTYPE:-$LANG}} in *[Uu][Tt][Ff]*|C|POSIX|'');; *) export LC_ALL=C;; esac
`;

/** "ls" writes letters that are none in UTF-8 as numbers: "\\261\\250". */
const withLetters = (text: string): string =>
  text.replace(/\\([23][0-7]{2})(?:\\([23][0-7]{2})|([@-[\]-~]))/g, (numbers, first, second, sign) => {
    const bytes = [Number.parseInt(first, 8), second ? Number.parseInt(second, 8) : sign.charCodeAt(0)];
    const letter = decodeText(Buffer.from(bytes), 'gbk');
    return letter.length === 1 && letter !== '\ufffd' ? letter : numbers;
  });

function collect(
  stream: NodeJS.ReadableStream,
  encoding: TerminalEncoding,
  add: (text: string) => void,
): void {
  const decode = createTextDecoder(encoding);
  /** Null once the command has begun. */
  let before: string | null = '';
  stream.on('data', (bytes: Buffer) => {
    const text = encoding === 'gbk' ? withLetters(decode(bytes)) : decode(bytes);
    if (before === null) return add(text);
    before = (before + text).slice(-100_000);
    const at = before.indexOf(start);
    if (at < 0) return;
    add(before.slice(at + start.length));
    before = null;
  });
}
