import type { Word } from './command-line.ts';

/**
 * Programs that only look, with the arguments under which that holds. Each option must be known: among those of the
 * most harmless programs are some that write files or run commands (`sort -o`, `find -exec`, `ss -K`).
 */
export interface ReadingProgram {
  /** Options that change nothing, matched as a whole. */
  options?: RegExp;
  /** Other arguments. Without it any will do; with "none" there are none. */
  operands?: RegExp | 'none';
  /** What stands in these files is shown, so that they have to be looked at. */
  showsFiles?: 'all' | 'after first';
  /** An option in place of the first argument. */
  givesPattern?: RegExp;
  /** Options that may stand apart from their value. They are judged as one. */
  joins?: RegExp;
  /** Options that make folders of the files, with all that is in them. */
  searchesFolders?: RegExp;
  /** What it shows is likely to hold secrets, wherever it comes from. */
  showsSecrets?: true;
  /** Takes names of files that look like options: none of its options does harm. */
  bearsAnyName?: true;
  /** Its settings may have it run other programs. */
  startsPrograms?: true;
  /** For what no pattern can tell. */
  only?: (args: string[]) => boolean;
}

const any = /^-/;
const digits = /^-\d+$/;
const also = (...patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => `(?:${source})`).join('|'));

/** "-e" of grep, with its pattern. */
const patternOption = /^-[ivnclLoHhwxqsaEFGPzr]*e.+$/s;
const fileTests = /^-([a-uw-zA-QS-Z]|eq|ne|lt|le|gt|ge|nt|ot|ef)$/;
const looks: ReadingProgram = { options: any, bearsAnyName: true };
const content = (options: RegExp): ReadingProgram => ({ options, showsFiles: 'all', bearsAnyName: true });

/** By the first word that is no option: "docker ps", "git log". */
export interface ProgramFamily {
  subcommands: Record<string, ReadingProgram>;
}

const systemctlLook: ReadingProgram = {
  options:
    /^(-[alqn]|-n\d+|--(no-pager|all|full|failed|plain|no-legend|value|quiet|user|lines=\d+|(state|type|property|output)=[\w,-]+)|-[tpo])$/,
};
const containers: ReadingProgram = {
  options:
    /^(-[aqsltnf]|--(all|quiet|no-trunc|no-stream|tail|since|until|timestamps|follow|size|latest|format|filter)(=.*)?|-n\d*)$/,
};
const list: ReadingProgram = { options: /^(-[alqwihn]+|--(all|installed|upgradable|verbose))$/ };
const history: ReadingProgram = {
  startsPrograms: true,
  options:
    /^(-\d+|-[pnaUsuvr]|-n\d+|--(oneline|stat|shortstat|numstat|name-only|name-status|graph|all|decorate|no-color|short|porcelain|branch|cached|staged|follow|merges|no-merges|abbrev-commit|(since|until|after|before|author|grep|format|pretty|date|max-count)=.*))$/,
  showsFiles: 'all',
};

const containerFamily: ProgramFamily = {
  subcommands: {
    inspect: { ...containers, showsSecrets: true },
    ...{ ps: containers, images: containers, logs: containers, stats: containers, version: containers },
    ...{ info: containers, port: containers, diff: containers, history: containers },
    // Behind the container stand options for "ps", which can show the environment.
    top: { options: /^$/, only: (args) => args.length === 1 },
    'compose ps': containers,
    'compose logs': containers,
    'compose images': containers,
    'compose top': containers,
    'compose ls': containers,
    'container ls': containers,
    'image ls': containers,
    'network ls': containers,
    'volume ls': containers,
    'system df': containers,
  },
};

export const readingPrograms: Record<string, ReadingProgram | ProgramFamily> = {
  // About the machine and names of files
  ...{ ls: looks, pwd: looks, uptime: looks, whoami: looks, id: looks, groups: looks, nproc: looks },
  ...{ arch: looks, uname: looks, free: looks, lscpu: looks, lsblk: looks, lsmod: looks, lsusb: looks },
  ...{ tty: looks, true: looks, false: looks, echo: looks, basename: looks, dirname: looks },
  ...{ realpath: looks, readlink: looks, stat: looks, df: looks, sleep: looks, seq: looks, who: looks },
  ...{ w: looks, locale: looks, getconf: looks, cal: looks, which: looks, whereis: looks },
  ...{ findmnt: looks, vmstat: looks, iostat: looks, mpstat: looks, pgrep: looks },
  pidof: looks,
  // bash runs commands in the name of a variable that stands behind "-v".
  printf: { options: /^$/ },
  test: { options: fileTests },
  '[': { options: fileTests },
  tree: { options: /^-[adfhipstuDgL]+$/ },
  du: {
    options:
      /^(-[abchklmsx0]+|-d\d*|--(max-depth|exclude)=.*|--(apparent-size|summarize|total|human-readable))$/,
    bearsAnyName: true,
  },
  hostname: { options: /^-[fIsdiA]$/, operands: 'none' },
  hostnamectl: { options: /^$/, operands: /^status$/ },
  timedatectl: { options: /^$/, operands: /^(status|show)$/ },
  loginctl: { options: /^--no-pager$/, operands: /^list-(sessions|users)$/ },
  date: { only: (args) => args.every((arg) => /^(\+.*|-u|-R|-I\w*|--utc|--iso-8601(=\w+)?)$/.test(arg)) },
  type: { options: /^-[at]$/ },
  command: { only: ([first]) => first === '-v' || first === '-V' },
  mount: { operands: 'none' },
  last: { options: /^-(\d+|[nixaFRw])$/, operands: /^\w+$/ },
  who: { options: /^-[abdHlmpqrstTu]+$/, operands: 'none' },
  lsb_release: { options: /^-[aidrcs]+$/, operands: 'none' },
  env: { operands: 'none', showsSecrets: true },
  printenv: { operands: /^\w+$/, showsSecrets: true },
  swapon: { options: /^(-s|--show)$/, operands: 'none' },
  crontab: { options: /^-l$/, operands: 'none' },
  ulimit: { options: /^-a$/, operands: 'none' },
  sensors: { operands: 'none' },
  'nvidia-smi': { operands: 'none' },
  dmesg: {
    options: /^(-[THxekurwLtl]+|--(level|since|until|facility)=.*|--ctime|--human)$/,
    operands: /^[\w,]+$/,
  },
  journalctl: {
    options:
      /^(-[xekrqafb]*[unptgSUo]?\d*|--(no-pager|no-hostname|disk-usage|list-boots|reverse|catalog|dmesg|boot)|--(unit|lines|priority|since|until|grep|output|boot|identifier)=.*|--(since|until|lines|unit|priority|grep))$/,
  },
  ps: { only: showsNoEnvironment },
  top: { options: /^(-[bcHi]+n?\d*|-n\d*|-[po])$/ },
  // Networks
  ip: { only: ipLooks },
  ifconfig: { options: /^-[as]$/, only: (args) => args.length < 2 },
  route: { options: /^-n$/, operands: 'none' },
  arp: { options: /^-[ane]+$/, operands: 'none' },
  netstat: { options: /^-[tulpanrsiegcW]+$/, operands: 'none' },
  // It looks up names, which carries them away. Conditions have none with a dot in it.
  ss: { options: /^-[tulpanrsmieoxO46H]+$/, operands: /^([a-z\d-]+|[=()!]+|\d*:\w+|[\d.]+(:\d+)?)$/ },
  lsof: {
    // After an "@" stands the name of a host.
    operands: /^[^@]+$/,
    options: /^-([nPtl]+|i|[nP]*i(:\d+|TCP(:\w+)?|UDP(:\w+)?)?|sTCP:LISTEN|[puc])$/,
  },
  getent: {
    options: /^$/,
    operands: /^(passwd|group|services|protocols|[\w.-]+)$/,
    only: ([kind]) => kind !== 'hosts' && !/^(ahosts|shadow|gshadow|networks|initgroups)/.test(kind ?? ''),
  },
  // Content of files
  cat: content(/^-[nbsAETve]+$/),
  head: content(also(/^-[nc]?\d+$/, /^-[ncqv]$/, /^--(lines|bytes)=\d+$/)),
  tail: content(also(/^-[nc]?\+?\d+$/, /^-[ncqvfF]$/, /^--(lines|bytes)=\+?\d+$/)),
  wc: { options: /^-[lwcmL]+$/, bearsAnyName: true },
  nl: content(any),
  tac: content(any),
  rev: content(any),
  cut: content(any),
  tr: content(any),
  fold: content(any),
  paste: content(any),
  column: content(any),
  comm: content(any),
  cmp: content(any),
  diff: content(also(/^-[uwbBiqsyc]+$/, /^-U\d+$/)),
  // Its second file would be written.
  uniq: { options: /^-[cdui]+$/, operands: 'none' },
  sort: { options: /^-[nrhubfgVMsci]*([kt].*)?$/, showsFiles: 'all' },
  md5sum: content(any),
  sha1sum: content(any),
  sha256sum: content(any),
  sha512sum: content(any),
  // Some write a file with "-o".
  base64: { options: /^-([di]+|w\d*)$|^--(decode|wrap=\d+)$/, showsFiles: 'all' },
  od: content(any),
  // After an "@" it would read arguments from a file.
  strings: { ...content(any), operands: /^[^@]/ },
  zcat: content(/^$/),
  xzcat: content(/^$/),
  bzcat: content(/^$/),
  file: { options: /^-[bikLs]+$/ },
  ...{ grep: grepLike(), egrep: grepLike(), fgrep: grepLike() },
  sed: { options: /^-[nEr]+$/, showsFiles: 'after first', only: (args) => isPlainSed(firstOperand(args)) },
  awk: {
    options: /^-F.+$/,
    joins: /^-F$/,
    showsFiles: 'after first',
    only: (args) => isPlainAwk(firstOperand(args)),
  },
  jq: {
    options: /^-[rcMSse]+$/,
    showsFiles: 'after first',
    only: (args) => !/\benv\b|\$|import|include/.test(firstOperand(args)),
  },
  find: { only: onlyFinds },
  // Packages and services
  dpkg: { options: /^(-[lLsS]|--(list|listfiles|status|search))$/ },
  'dpkg-query': { options: /^-[lLsSW]$/ },
  'apt-cache': { options: /^$/, operands: /^[\w.+:-]+$/ },
  apt: {
    subcommands: { list, show: { options: /^$/ }, search: { options: /^$/ }, policy: { options: /^$/ } },
  },
  rpm: { options: /^-q[ailRcd]*$/ },
  snap: { subcommands: { list } },
  systemctl: {
    subcommands: {
      // All that there is to show includes the variables of the service.
      show: {
        ...systemctlLook,
        only: (args) => /(^| )(-p|--property=)/.test(args.join(' ')) && !/env/i.test(args.join()),
      },
      ...{ status: systemctlLook, cat: systemctlLook, 'is-active': systemctlLook },
      ...{ 'is-enabled': systemctlLook, 'is-failed': systemctlLook, 'list-units': systemctlLook },
      ...{ 'list-unit-files': systemctlLook, 'list-timers': systemctlLook, 'list-sockets': systemctlLook },
      'list-dependencies': systemctlLook,
      // Without a command it lists units.
      '--failed': { ...systemctlLook, operands: 'none' },
    },
  },
  service: { only: ([name, action]) => /^[\w@.-]+$/.test(name ?? '') && action === 'status' },
  docker: containerFamily,
  podman: containerFamily,
  kubectl: {
    subcommands: Object.fromEntries(
      ['get', 'logs', 'top', 'version'].map((name) => [
        name,
        {
          options:
            /^(-[nAlfcpw]|--(all-namespaces|previous|(namespace|tail|since|selector|container)=[\w=,./-]+)|-o(wide|name)|--output=(wide|name))$/,
          joins: /^-o$/,
          operands: /^(?!.*(secret|\/))[\w.,:=-]+$/i,
        },
      ]),
    ),
  },
  git: {
    subcommands: {
      ...{ status: history, log: history, diff: history, show: history, 'rev-parse': history },
      ...{ 'ls-files': history, blame: history, shortlog: history },
      branch: { options: /^(-[avr]+|--list|--show-current)$/, operands: 'none' },
      remote: { options: /^-v$/, operands: 'none' },
      'stash list': { options: /^$/, operands: 'none' },
    },
  },
  nginx: { options: /^-[tTvV]$/, operands: 'none', startsPrograms: true },
  apachectl: { options: /^-[tvSM]$/, operands: /^configtest$/, startsPrograms: true },
  apache2ctl: { options: /^-[tvSM]$/, operands: /^configtest$/, startsPrograms: true },
  openssl: {
    only: ([first, ...rest]) =>
      first === 'version' ||
      (first === 'x509' &&
        rest.includes('-noout') &&
        rest.every(
          (arg, index) =>
            /^-(noout|in|dates|enddate|startdate|subject|issuer|text|serial|fingerprint|checkend)$/.test(
              arg,
            ) || /^-(in|checkend)$/.test(rest[index - 1] ?? ''),
        )),
  },
};

/** They do whatever their project or script says, but the user may well have asked for just that. */
export const developerTools = new Set([
  ...[
    'git',
    'make',
    'cmake',
    'gcc',
    'go',
    'cargo',
    'java',
    'mvn',
    'gradle',
    'node',
    'npm',
    'npx',
    'pnpm',
    'yarn',
  ],
  ...[
    'python',
    'python3',
    'pip',
    'pip3',
    'php',
    'composer',
    'ruby',
    'bundle',
    'rake',
    'perl',
    'mysql',
    'psql',
  ],
]);

const firstOperand = (args: string[]): string => args.find((arg) => !arg.startsWith('-')) ?? '';

/** Options are joined with their values: one left alone would pass for the pattern, and the pattern for a file. */
function grepLike(): ReadingProgram {
  return {
    options: also(
      digits,
      /^-[ivnclLoHhwxqsaEFGPzr]+$/,
      /^-[ABCm]\d+$/,
      patternOption,
      /^--(color(=\w+)?|count|line-number|ignore-case|no-filename|with-filename|only-matching|(include|exclude|exclude-dir)=.+)$/,
    ),
    joins: /^-([ABCm]|[ivnclLoHhwxqsaEFGPzr]*e)$/,
    givesPattern: patternOption,
    // With "-R" it would follow links that lie there.
    searchesFolders: /^-[ivnclLoHhwxqsaEFGPz]*r/,
    showsFiles: 'after first',
    bearsAnyName: true,
  };
}

/** Some letters without a hyphen, with an "e" among them, show the environment of every process. */
function showsNoEnvironment(args: string[]): boolean {
  // What "ps" can't make sense of it reads once more, as letters without a hyphen.
  const isExact = args.every(
    (arg, index) => /^-([AaefFlLHwjyTN]*o?|-.*)$/.test(arg) || args[index - 1]?.endsWith('o'),
  );
  if (args.some((arg) => /^-\w*e/.test(arg)) && !isExact) return false;
  return args.every((arg, index) => {
    if (/^--(sort|pid|ppid|user|width|cols)=[\w,%+:.-]+$|^--(no-headers|forest)$/.test(arg)) return true;
    if (/^-[AaefFlLpuCHwjyTotgUN]+$/.test(arg)) return true;
    const isValue = /^-\w*[oCpuUtg]$/.test(args[index - 1] ?? '');
    return isValue ? /^[\w,%=:.+-]+$/.test(arg) && !/environ/i.test(arg) : /^[auxfwj]+$/.test(arg);
  });
}

function ipLooks(args: string[]): boolean {
  const rest = args.filter((arg) => !arg.startsWith('-'));
  const [object = '', action = 'show'] = rest;
  return (
    args.every((arg) => !arg.startsWith('-') || /^-(br|brief|c|color|4|6|s|j|p|d|o)$/.test(arg)) &&
    /^(a|addr|address|l|link|r|route|n|neigh|neighbour|rule|maddr)$/.test(object) &&
    // "ip link s" is "set".
    /^(s|sh|show|ls|list|get)$/.test(action) &&
    !(action === 's' && object.startsWith('l'))
  );
}

/** Prints lines or replaces text on its way out. Other commands of sed write files and run programs. */
function isPlainSed(script: string): boolean {
  return (
    /^(\d+|\$)?(,(\d+|\$))?p$/.test(script) ||
    /^\/[^/\n\\]*\/p$/.test(script) ||
    /^(\d+|\$)?(,(\d+|\$))?d$/.test(script) ||
    /^s([/|#,])(?:(?!\1)[^\\\n]|\\[^\n])*\1(?:(?!\1)[^\\\n]|\\[^\n])*\1[gip\d]*$/.test(script)
  );
}

/** Prints fields. Awk can also write files, run programs, and read what no argument names. */
function isPlainAwk(script: string): boolean {
  const bare = withoutAwkTexts(script);
  if (bare === null) return false;
  const code = bare.replaceAll('||', ' ');
  const start = code.indexOf('{');
  // Within actions it is no comparison but the name of a file.
  const writes = start >= 0 && code.includes('>', start);
  return !writes && !/[|@\\]|system|getline|ENVIRON|ARG|PROCINFO|close|fflush/.test(code);
}

/** Null where it isn't sure what is a text: a quote within a pattern would make one of the code behind it. */
function withoutAwkTexts(script: string): string | null {
  if (!script.includes('"')) return script;
  let code = '';
  for (let at = 0; at < script.length; ) {
    const isDivision = /(\b\d+|\]|\bN[FR])[ \t]*$/.test(code);
    const isPattern = /(^|[{};,(!~&|\n])[ \t]*$/.test(code);
    const rest = script.slice(at);
    const part =
      /^"[^"\\\n]*"|^[^"\\#/]+/.exec(rest) ??
      (isDivision ? /^\// : isPattern ? /^\/[^/"\\\n[\]]*\// : /^$/).exec(rest);
    if (!part) return null;
    code += part[0].startsWith('"') ? '""' : part[0];
    at += part[0].length;
  }
  return code;
}

const findTests =
  /^(-(i?name|i?path|type|size|[acm]time|[acm]min|newer|maxdepth|mindepth|user|group|perm|empty|print0?|ls|not|a|o|and|or|prune|xdev|mount|links|inum|regex|iregex|quit|readable|writable|executable|nouser|nogroup|follow|[LHP]|printf)|[!()])$/;

function onlyFinds(args: string[]): boolean {
  return args.every((arg) => !/^[-!()]/.test(arg) || findTests.test(arg) || /^-\d+\w?$/.test(arg));
}

/** The files among the arguments whose content shows. */
export function shownFiles({ showsFiles, givesPattern }: ReadingProgram, args: Word[]): Word[] {
  if (!showsFiles) return [];
  const operands = args.filter(({ text }) => !text.startsWith('-'));
  // A pattern of the shell's may become several words.
  const isFirstShown =
    showsFiles === 'all' || operands[0]?.isPattern || args.some(({ text }) => givesPattern?.test(text));
  return isFirstShown ? operands : operands.slice(1);
}
