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
    // Where there is no home directory the command runs all the same.
    const enter = folder === '~' ? 'cd;' : `cd ${wordFor(folder)} &&`;
    return `(${enter} look ${index} '${use}' '${isAsRoot ? 'sudo -n' : ''}' ${wordFor(path, isPattern)})`;
  });
  // Shells and languages differ in what they take "[^a]*" for, so they have to be those that run the command.
  const { stdout, exitCode } = await host.use(signal, ({ connection, environment }) =>
    runScript(connection, `${exportsOf(environment)}${trustNoFolder}\n${findShell}\n"$shell" -c "$1"`, [
      `minutes=${minutes ?? ''}\n${script}\n${looks.join('\n')}\nexit 0`,
    ]),
  );
  // Null if something has killed it: then it has found nothing yet.
  if (exitCode !== 0)
    throw new ToolFailure("This server can't tell where links lead to. Read files with file_read.");
  const [home = '', ...found] = stdout.split('\n');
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

/** As minutes: also what hasn't changed for long counts, if others may change it. */
export const ever = 9_999_999;

/**
 * Whoever owns a folder of logs could put a link there for just the moment in which a command reads. Gives a folder on
 * the way to one of these files in which something came or went within so many minutes.
 */
export const findChangedFolder = (
  host: AgentHost,
  files: TouchedFile[],
  signal: AbortSignal,
  minutes = 1,
): Promise<string | null> => {
  const changeable = files.filter(({ folder, path }) => !isOfSystem(resolvePath(folder, path)));
  const ways = changeable.flatMap((file) => {
    // In each folder that a pattern stands for, there could have been such a file, too.
    const folders = file.isPattern ? file.path.matchAll(/(?<=[*?[][^/]*)\//g) : [];
    const paths = [...folders].map(({ index }) => `${file.path.slice(0, index)}/.`);
    // For a moment "*" could stand for an option, and by one of them "du" shows a file.
    const use = /^[*?[]/.test(file.path) ? 'unclear' : file.use;
    return [file.path, ...paths].map((path) => ({ ...file, path, use }));
  });
  return findHiddenFile(host, ways, signal, minutes);
};

export const folderChanged = (folder: string): ToolFailure =>
  new ToolFailure(`Something came or went in ${folder} meanwhile, so this may be another file. Try again.`);

/** The model has to use the real path then, so that the user sees it. */
export async function refuseHiddenFiles(
  host: AgentHost,
  files: TouchedFile[],
  signal: AbortSignal,
): Promise<void> {
  const hidden = await findHiddenFile(host, files, signal);
  if (hidden === null) return;
  throw new ToolFailure(
    `One of these names leads to ${hidden}. Use that path itself if you need it, so that the user sees it.`,
  );
}

function isHidden(real: string, { path, folder, use }: TouchedFile): boolean {
  if (use === 'opened') return isSpecial(real);
  // What the name itself tells, the user sees.
  const named = resolvePath(folder, path);
  return (holdsSecrets(real) && !holdsSecrets(named)) || (isDelicate(real) && !isDelicate(named));
}

/**
 * The home directory first, then each file behind its number: "?" marks a way that ends in a closed folder, a pattern
 * for what lies elsewhere, a pipe that never ends, or a program that a project would start, and "-" a name that would
 * pass for an option. Old tools take one name at a time. Nor may this look start a program of the project.
 */
const script = `[ "$(readlink -f /)" = / ] || exit 3
printf '%s\\n' "$(readlink -f ~)"
# Web servers are often members of the user's own group, or he has theirs: then no list of members names them.
group=$(id -g) name=$(id -un)
case $(getent group "$group") in ''|*:|*:"$name") ;; *) group=0;; esac
[ "$(id -gn)" = "$name" ] || group=0
getent passwd | grep -v "^$name:" | grep -q "^[^:]*:[^:]*:[^:]*:$group:" && group=0
git() { GIT_ALLOW_PROTOCOL=none command git -c core.fsmonitor=false "$@"; }
# Any others may start programs or fetch what is missing.
plainSettings='^[[:space:]]*(\\[(core|user|pull|push|lfs|credential|http|((remote|branch|submodule|lfs|credential|http) "[^"\\]*"))]|(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|sharedrepository|sshcommand|url|pushurl|fetch|remote|merge|rebase|ff|default|name|email|active|helper|access|extraheader) *=.*|[#;].*)?$'
# Git opens and follows whatever lies here, also above a project that it can't make sense of.
strange() {
# A folder with this name in it is one of git's own.
ls -d HEAD
[ -e .git ] || return
[ -O .git ] && [ ! -L .git ] && [ -f .git/config ] && [ ! -L .git/config ] || { pwd; return; }
# It shows what it finds there as its own notes, whatever file that is, and some of them lead to other folders: on a Mac
# in capitals, too.
ls -A .git | grep -vxE 'HEAD|[A-Z]+_[A-Z_]+|config|description|index|packed-refs|shallow|branches|hooks|info|lfs|logs|objects|refs'
find .git -path .git/hooks -prune -o '(' ! -type f ! -type d -o -perm -2 -o -perm -020 ! -group "$group" -o -path '*/info/alternates' ')' -print || pwd
grep -ivE "$plainSettings" .git/config
[ $? = 1 ] || pwd
}
inspect() {
# What can't be looked at here may still be seen by git, and others may change what is theirs in the meantime.
git version >/dev/null && cd -P -- "$1" && [ -O . ] || { pwd; return; }
found=$(while strange; [ "$(pwd)" != / ] && cd ..; do :; done)
[ -z "$found" ] || { pwd; return; }
up=$(git rev-parse --show-cdup) || { pwd; return; }
# A "+" marks a list of further people, who may write there.
ls -ld . "./$up" "./$up.git" | grep '^[^ ]*+'
cd "./$up" || { pwd; return; }
# Older versions of git show parts of what these lead to.
find . '(' -name '.git*' -o -name .mailmap ')' -type l
[ "$use" = compared ] || return
# Python looks for the user's own filters in the project first.
git config --get-regexp '^filter\\.' | grep -v '^filter\\.lfs\\.'
# That one copies whatever has changed.
git ls-files ':(attr:filter=lfs)' || pwd
# Git works in the projects within this one, too. A made-up list of files may lead out of it.
git ls-files -s | grep ^160000
find . -path './*/.git'
git ls-files | grep -E '(^"?|/)([.][.])?/'
}
# Goes to each file step by step, as links on the way lie in further folders. All of them are looked at afterwards, the
# inner ones first: so nothing can change behind this look. Those of root and the user only they can change, but a
# container may have got them, as with a folder of logs or all that lies around it, and its root is anybody. What the
# kernel shows is new at each look. To BSDs each begun minute counts as a whole one.
ways='me=$1 group=$2 minutes=$3 use=$4 here=$5 seen= boxes=; shift 5
case $use in *shown) boxes="/opt/?*";; unclear) boxes="/?*";; esac
changed() {
for age in -cmin -mmin; do
find "$@" ! -path "/proc/*" "(" ! -user "$me" ! -user 0 -o -perm -020 ! -group "$group" -o -perm -002 -o -path "/var/log/?*" -o -path "/?*/?*/log[/s]*" -o -path "$boxes" ")" "(" $age -$minutes -o $age $minutes ")" 2>/dev/null && break
done
}
for way do
case $way in /*) ;; *) way=$here/$way;; esac
at= links=0
while [ "$way" ] && [ $links -lt 40 ]; do
case //$seen in *"//$at//"*) ;; *) seen=$at//$seen;; esac
step=\${way%%/*}; way=\${way#"$step"}; way=\${way#/}
case $step in ""|.) continue;; ..) at=\${at%/*}; continue;; esac
[ -L "$at/$step" ] || { at=$at/$step; continue; }
# The folders of a process need not be what these links say, and may be others in a moment.
case $at in */proc/*) printf "%s\\n" "$at/$step"; break;; esac
# Its name may end with a new line.
link=$(readlink -n "$at/$step"; echo .)
way=\${link%.}/$way links=$((links + 1))
case $way in /*) at=;; esac
done
[ "$use" != "all shown" ] || changed "$at" -type d
done
set --
while [ "$seen" ]; do set -- "$@" "\${seen%%//*}/"; seen=\${seen#*//}; done
changed "$@" -maxdepth 0
:'
look() {
number=$1 use=$2 as=$3; shift 3
if [ "$minutes" ]; then
[ ! "$as" ] || $as sh -c : 2>/dev/null || as=
{ $as sh -c "$ways" sh "$(id -u)" "$group" "$minutes" "$use" "$PWD" "$@" || pwd; } | sed "s/^/$number?/"
return
fi
case $use in
linux) case $(uname) in Linux|Darwin);; *) echo "$number?$(uname)";; esac; return;;
project|compared)
# Whoever may ever write on the way could put another project there for a moment.
for file do { (inspect "$file"); sh -c "$ways" sh "$(id -u)" "$group" ${ever} "$use" "$PWD" "$file/." || pwd; } 2>/dev/null | sed "s/^/$number?/"; done
return;;
esac
if [ "$as" ] && ! $as readlink -f / >/dev/null 2>&1; then
# Sudo may allow the command all the same.
[ "$use" = named ] || ! $as -l >/dev/null 2>&1 || for file do [ -e "$file" ] || printf '%s?%s\\n' "$number" "$file"; done
as=
fi
# They would be options of this look, too, and by a "!" find shows all but what is asked for.
for file do case $file in [-@+!]*) printf '%s-%s\\n' "$number" "$file"; return;; esac; done
[ "$use" != named ] || return
# Awk takes them for variables to set, and by one of them some show the memory.
for file do case $use$file in *shown[!/.~]*=*) printf '%s-%s\\n' "$number" "$file"; return;; esac; done
{ $as readlink -f -- "$@" || for file do $as readlink -f -- "$file"; done; } 2>/dev/null | sed "s/^/$number /"
# In place of a file that isn't there gzip takes one that is called almost like it.
for file do
$as test -e "$file" || for end in .gz -gz .z -z .Z; do ! $as test -L "$file$end" || $as readlink -f -- "$file$end"; done
done | sed "s/^/$number /"
for file do ! $as test -p "$file" || printf '%s?%s\\n' "$number" "$file"; done
[ "$use" = unclear ] || for file do if $as test -c "$file" || $as test -b "$file"; then printf '%s?%s\\n' "$number" "$file"; fi; done
for file do [ ! -L "$file" ] || $as readlink -f -- "$file" >/dev/null 2>&1 || printf '%s?%s\\n' "$number" "$(readlink -- "$file")"; done
[ "$use" = 'all shown' ] || return
for file do
case $file in *'/*') printf '%s?%s\\n' "$number" "$file";; esac
file=$($as readlink -f -- "$file") || continue
{
$as find -L "$file" -type f -exec sh -c 'for file do [ ! -r "$file" ] || printf "%s\\n" "$file"; done' sh {} +
# Some open what isn't a plain file, too, and follow links, which may lead through a process to something else.
$as find "$file" ! -type f ! -type d ! -type s ! -type l -exec echo /dev \\;
$as find "$file" -type l -exec sh -c 'real=$(readlink -f "$1"); [ ! -e "$1" ] || [ "$1" -ef "$real" ] || real=/proc; printf "%s\\n" "$real"' sh {} \\;
} 2>/dev/null | sed "s/^/$number /"
done
}`;

/** Stands for the same files as it does in the command, where no part of a pattern is quoted either. */
function wordFor(text: string, isPattern = false): string {
  if (isPattern && !/[\s"#$&'();<>\\`{|}]/.test(text)) return text;
  const home = /^~(\/|$)/.exec(text)?.[0] ?? '';
  const rest = text.slice(home.length);
  return home + (rest && quoteForShell(rest));
}
