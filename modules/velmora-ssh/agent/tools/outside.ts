import { type Known, type KnownLine, writtenAnew } from '#modules/velmora-ssh/agent/approval/read-look.ts';
import { furtherFolders } from '#modules/velmora-ssh/run-script.ts';

/** Kilobytes, for a program of an expendable command. */
const mostMemory = 2_000_000;
/** Seconds of work. Where sudo allows no `pkill`, nothing else ends what a program behind it has started. */
const mostWork = 600;

/**
 * How known programs are called. Behind that stands what has to hold before, where they don't lie in a container. `$as` are
 * the words in front of it, such as "sudo -n". Whoever listens in the place of a stopped service would get a saved login:
 * so each is asked only in a folder where nobody else could.
 */
const manners: [program: RegExp, words: string, condition?: string][] = [
  [/^sudo$/, '-n'],
  [/^curl$/, '-q --proto-redir =https'],
  // No owner of an address hears of it.
  [/^(chronyc|lsof|netstat)$/, '-n'],
  [/^pip/, '--disable-pip-version-check'],
  // To ask it would start it, with all containers.
  [/^docker$/, '', '! systemctl -q is-active docker.socket || systemctl -q is-active docker'],
  [/^docker$/, '', 'case $DOCKER_HOST in ""|unix:*) plugins_of_root;; *) false;; esac'],
  [
    /^kubectl$/,
    '',
    `! $as "$(way_to kubectl)" config view --minify | grep -qE 'skip-tls-verify: true|server: http:'`,
  ],
  // A database's users could have put functions in the place of its own.
  [/^psql$/, `-Xqc 'set search_path = pg_catalog; set statement_timeout = 60000'`],
  [/^psql$/, '', '[ "$(command -v psql)" = /usr/bin/psql ] && of_system 999 /run/postgresql'],
  [/^(mysql|mariadb)/, '--protocol=socket'],
  [
    /^(mysql|mariadb)/,
    '--socket="$mysql"',
    'mysql=$(find_socket /run/mysqld/mysqld.sock /var/lib/mysql/mysql.sock)',
  ],
  [
    /^supervisorctl$/,
    '-s "unix://$supervisor"',
    'supervisor=$(find_socket /run/supervisor.sock /run/supervisor/supervisor.sock)',
  ],
];

/** Without its name "docker compose" would load all files of a project, which may name any others, and show what it can't read. */
const findProject = `project=$($as "$(way_to docker)" ps -a --filter "label=com.docker.compose.project.working_dir=$folder" --format '{{.Label "com.docker.compose.project"}}' | sed q) && [ "$project" ]`;

/** Where memory runs out all the same, it goes first. In the user's own places others may have put programs. */
export const expendable = `{ echo 1000 >/proc/$$/oom_score_adj; ulimit -d ${mostMemory}; ulimit -t ${mostWork}; } 2>/dev/null
export PATH=/usr/bin:/bin:${furtherFolders}
`;

/**
 * A line of known programs for the shell. All of them start in "/", where only root can have left settings for them. `leave`
 * has to be there: it leaves them to the user, for a reason.
 */
export function writeOutside(line: KnownLine): string {
  const written = line.map((command) => ({ ...command, ...writeCommand(command) }));
  const conditions = new Set(written.flatMap((each) => each.conditions));
  const texts = written.map(
    ({ joint, text, redirections }) => `${joint && ` ${joint} `}${text}${redirections}`,
  );
  return `${expendable}folder=$PWD
cd /
${helpers}${[...conditions].join('\n')}
${texts.join('')}`;
}

export const writeProgram = (known: Known): string =>
  writeOutside([{ ...known, joint: '', redirections: '' }]);

function writeCommand({ programs, marks }: Known): { text: string; conditions: string[] } {
  const conditions: string[] = [];
  let text = '';
  for (const program of programs) {
    const { name, isInside, values } = program;
    const must = (condition: string, reason = `'starts ${name}'`) =>
      conditions.push(`{ ${condition.replaceAll('$as ', () => text)}; } 2>/dev/null || leave ${reason}`);
    const own = manners.filter(([each, , condition]) => each.test(name) && !(isInside && condition));
    for (const [, , condition] of own) if (condition) must(condition);
    if (!isInside) must(`of_root ${name}${name === 'find' ? ' && of_root ls' : ''}`);
    const files = values.filter(({ kind }) => kind === 'file').map(({ text }) => writtenAnew(text));
    for (const path of files) must(`is_open ${path}`, `'reads '${path}`);
    if (marks.includes('+project') && name === 'docker') {
      must(findProject);
      program.words.splice(1, 0, '-p "$project"');
    }
    // What it starts would find the settings that others have left in the container's folder, and it is mostly root there:
    // a folder of the image's own order may be open to all.
    if (name === 'docker' && program !== programs.at(-1))
      program.words.splice(1, 0, `-w / -e PATH=/usr/bin:/bin:/usr/sbin:/sbin:/usr/local/bin:/usr/local/sbin`);
    text += `${[isInside ? name : `"$(way_to ${name})"`, ...own.map(([, first]) => first), ...program.words].filter(Boolean).join(' ')} `;
  }
  // By its name alone sudo would look for it elsewhere.
  text = text.replaceAll("'-exec' 'ls'", `-exec "$(way_to ls)"`);
  return { text: `${text}${marks.includes('|') ? '' : '</dev/null'}`, conditions };
}

const helpers = `
way_to() { command -v "$1" || echo "$1"; }
# Whether only accounts up to a number can have put it there: it, the folders above it, and where links lead. 999 is the last of the system's.
of_system() {
[ "$2" ] || set -- "$1" /
[ "$2" = / ] || of_system "$1" "\${2%/*}" || return
set -- "$1" "$2" $(ls -ldn "$2")
[ "\${5:-9999}" -le "$1" ] || return
case $3 in
l*) set -- "$1" "$2" "$(readlink "$2")"; case $3 in /*) of_system "$1" "$3";; *) of_system "$1" "\${2%/*}/$3";; esac;;
????????w*|*+) false;;
?????w*) [ "$6" -le "$1" ];;
esac
}
# A script's interpreter counts as much. Behind sudo "env" looks for it in "/usr/local/bin" first.
of_root() { case $(command -v "$1") in /*) of_system 0 "$(command -v "$1")" && for each in $(sed -n '1s/^#!//p;1q' "$(command -v "$1")"); do of_root "/usr/local/bin/$each" && of_root "$each" || return; done;; esac; }
plugins_of_root() { ! ls -d /usr/*/docker/cli-plugins/* /usr/local/*/docker/cli-plugins/* | while read -r each; do of_system 0 "$each" || echo; done | grep -q ^; }
find_socket() { for each; do [ -S "$each" ] && of_system 999 "\${each%/*}" && echo "$each" && return; done; return 1; }
# Nor can others put something there meanwhile. For "x" zcat takes "x.gz", too.
is_missing() { ! ls -d "$1" >&2 && ! ls -d "$1"[._-]*[zZ] >&2 && { [ -x "\${1%/*}/" ] && of_system 999 "\${1%/*}" || is_missing "\${1%/*}"; }; }
# Logs, and what every user may read of the system
is_open() {
for each; do
is_missing "$each" && continue
of_system 999 "\${each%/*}" || return
case $each in /var/log/*) [ ! -d "$each" ] || return; continue;; esac
each=$(readlink -f "$each")
case $each in /etc/*|/proc/*|/run/*|/sys/*|/usr/*) closed=$(find "$each" ! -perm -004) && [ ! "$closed" ];; *) false;; esac || return
until each=\${each%/*}; [ ! "$each" ]; do [ ! "$(find "$each" -prune ! -perm -001)" ] || return; done
done
}
`;
