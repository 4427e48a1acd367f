import { readFileSync } from 'node:fs';
import {
  holdsSecrets,
  isDelicate,
  isOfSystem,
  isOpen,
  isSpecial,
  resolvePath,
} from '#modules/velmora-ssh/agent/approval/places.ts';
import type { TouchedFile } from '#modules/velmora-ssh/agent/approval/risk.ts';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { quoteForShell } from '#modules/velmora-ssh/quote-for-shell.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import { exportsOf, findShell, trustNoFolder } from './run-shell-command.ts';
import { ToolFailure } from './tool.ts';

/** As minutes: also what hasn't changed for long counts, if others may change it. */
const ever = 9_999_999;

/** For a way that nobody can follow: a folder on it may be missing, or closed to this user. */
export const unknownPlace = '';

/**
 * The rules judge names, and so does the user. Looks on the server for links, patterns and folders that lead from a
 * harmless name to something else, and gives the first one.
 */
export async function findHiddenFile(
  host: AgentHost,
  files: TouchedFile[],
  signal: AbortSignal,
  minutes?: number,
): Promise<string | null> {
  if (!files.length) return null;
  const looks = files.map(({ path, isPattern, folder, use, isAsRoot }, index) => {
    // Where there is no home directory the command runs all the same, and an unknown one may make its folder first.
    const failure = use === 'unclear' && !minutes ? 0 : 1;
    const enter = folder === '~' ? 'cd' : `cd ${wordFor(folder)} || exit ${failure}`;
    return `(${enter}; look ${index} '${use}' '${isAsRoot ? 'sudo -n' : ''}' ${wordFor(path, isPattern)}; exit 0) || exit`;
  });
  // Shells and languages differ in what they take "[^a]*" for, so they have to be those that run the command.
  const { stdout, exitCode } = await host.use(signal, ({ connection, environment }) =>
    runScript(connection, `${exportsOf(environment)}${trustNoFolder}\n${findShell}\n"$shell" -c "$1"`, [
      `minutes=${minutes ?? ''}\n${script}\n${looks.join('\n')}\nexit 0`,
    ]),
  );
  const [home = '', ...found] = stdout.split('\n');
  const isTold = ({ path, folder, use }: TouchedFile, index: number) =>
    minutes ||
    !/shown$/.test(use) ||
    isOfSystem(resolvePath(folder, path)) ||
    found.some((line) => Number.parseInt(line, 10) === index);
  // Others can shut a folder for just the moment of this look, or have it killed.
  if (exitCode !== 0 || !files.every(isTold)) return unknownPlace;
  for (const line of found) {
    const [, index, mark, target = ''] = /^(\d+)([ ?-])(.*)$/s.exec(line) ?? [];
    const file = files[Number(index)];
    if (!file) continue;
    const real = target.replace(/^\/private(?=\/(etc|tmp|var)\/)/, '');
    const path = home.length > 1 && `${real}/`.startsWith(`${home}/`) ? `~${real.slice(home.length)}` : real;
    if (mark === '-') return `./${real}`;
    const isShown = /shown$/.test(file.use);
    if (mark === '?' || (isShown ? !isOpen(real) : isHidden(path, file))) return real;
  }
  return null;
}

/**
 * Whoever owns a folder of logs could put a link there for just the moment in which a command reads. Gives a folder on
 * the way to one of these files in which something came or went since then, and a bit before, as the looks take a while.
 */
export const findChangedFolder = (
  host: AgentHost,
  files: TouchedFile[],
  signal: AbortSignal,
  since = performance.now(),
): Promise<string | null> => {
  const minutes = Math.min(ever, Math.ceil((performance.now() - since) / 60_000 + 0.3));
  const changeable = files.filter(({ folder, path }) => !isOfSystem(resolvePath(folder, path)));
  // For a moment "*" could stand for an option, and by one of them "du" shows a file.
  const ways = changeable.map((file) =>
    /^[*?[]/.test(file.path) ? { ...file, use: 'unclear' as const } : file,
  );
  return findHiddenFile(host, ways, signal, minutes);
};

export const folderChanged = (folder: string): ToolFailure =>
  new ToolFailure(`Something came or went in ${folder} meanwhile, so this may be another file. Try again.`);

function isHidden(real: string, { path, folder, use }: TouchedFile): boolean {
  if (use === 'opened') return isSpecial(real);
  // What the name itself tells, the user sees.
  const named = resolvePath(folder, path);
  return (holdsSecrets(real) && !holdsSecrets(named)) || (isDelicate(real) && !isDelicate(named));
}

const shellFile = (name: string) =>
  readFileSync(new URL(name, import.meta.url), 'utf8').replace(/^\s*(#.*)?\n/gm, '');

/** A program that was killed has told nothing, and neither does the look that it belongs to. */
const endWithAll = `for program in find getent grep id ls readlink sed sudo; do
eval "$program() { command $program \\"\\$@\\"; set -- \\$?; [ \\$1 -le 128 ] || kill -KILL \\$\\$; return \\$1; }"
done
`;

const script = `${endWithAll}
findChangedFolders=${quoteForShell(endWithAll + shellFile('find-changed-folders.sh'))}
ever=${ever}
${shellFile('find-strange-projects.sh')}
${shellFile('find-hidden-files.sh')}`;

/** Stands for the same files as it does in the command, where no part of a pattern is quoted either. */
function wordFor(text: string, isPattern = false): string {
  // No pattern holds a sign by which something else could run here.
  if (isPattern && !/[\s"$&'();<>\\`|]/.test(text)) return text;
  const home = /^~(\/|$)/.exec(text)?.[0] ?? '';
  const rest = text.slice(home.length);
  return home + (rest && quoteForShell(rest));
}
