import { changingPrograms } from './changing-programs.ts';
import { readCommandLine, type SimpleCommand, type Word } from './command-line.ts';
import { holdsSecrets, isDelicate, isScript, resolvePath } from './delicate-paths.ts';
import { developerTools, type ReadingProgram, readingPrograms, shownFiles } from './reading-programs.ts';
import { atLeast, combineRisks, type Risk, risk } from './risk.ts';

/** What a command line may do, by what can be proven of it. A model's word for it counts for nothing. */
export function judgeCommand(source: string): Risk {
  const line = readCommandLine(source);
  if (!line) return risk('grave');
  const [first, ...others] = line.commands;
  // Only behind "&&" is it sure that the shell is there.
  const folder = first && /^\s*cd +\S+ *&&/.test(source) ? enteredFolder(first) : null;
  const judged = (folder ? others : line.commands).map((command) => judge(command, folder ?? '~'));
  if (copiesSecrets(line.commands, folder ?? '~')) return risk('grave');
  const whole = combineRisks(judged);
  return line.isPlain || whole.level !== 'reads' ? whole : atLeast('risky', whole);
}

/** The copy may lie where anybody can read it. */
function copiesSecrets(commands: SimpleCommand[], folder: string): boolean {
  const writes = commands.some(
    ({ words, writes: files }) =>
      words.some(({ text }) => /^(\/.*\/)?(tee|cp|mv)$/.test(text)) ||
      files.some(({ text }) => !text.startsWith('/dev/')),
  );
  const touched = commands.flatMap(({ words, reads }) => [...words.slice(1), ...reads]);
  return writes && touched.some(({ text }) => holdsSecrets(resolvePath(folder, text)));
}

/** "cd /var/log && ..." */
function enteredFolder({ words, writes, reads }: SimpleCommand): string | null {
  const [program, folder, ...more] = words;
  const isPlain = program?.text === 'cd' && folder && !more.length && !writes.length && !reads.length;
  if (!isPlain || folder.isPattern || !/^[~/]/.test(folder.text)) return null;
  return resolvePath('~', folder.text);
}

function judge(command: SimpleCommand, folder: string): Risk {
  const files = [
    ...command.writes.map((file) => judgeWrite(file, folder)),
    // A shell connects to what stands behind "/dev/tcp/".
    ...command.reads.map((file) => (/^\/+dev\//.test(file.text) ? risk('grave') : judgeRead(file, folder))),
  ];
  const [first, ...args] = command.words;
  const program = first && nameOf(first);
  if (!program) return risk('grave');
  return combineRisks([judgeProgram(program, args, folder), ...files]);
}

/** Quotes, patterns and folders around the name of a program only hide it. */
function nameOf({ text, isPattern, isQuoted }: Word): string | null {
  if (isPattern || isQuoted) return text === '[' ? text : null;
  return text.replace(/^(\/usr)?\/s?bin\//, '');
}

function judgeProgram(program: string, args: Word[], folder: string): Risk {
  if (program === 'sudo') return judgeAsRoot(args, folder);
  const reading = ownEntry(readingPrograms, program);
  if (reading) {
    const found =
      'subcommands' in reading ? findSubcommand(reading.subcommands, args) : { program: reading, args };
    const read = found && judgeReading(found.program, found.args, folder);
    if (read) return read;
  }
  const changing = ownEntry(changingPrograms, program);
  if (changing) return changing(args, (word) => judgeChange(word, folder)) ?? risk('grave');
  const isTool = developerTools.has(program);
  // In a project's folder some of them run what its settings name, whatever they are asked.
  if (
    isTool &&
    folder === '~' &&
    args.length === 1 &&
    /^(--version|-version|-v|-V)$/.test(args[0]?.text ?? '')
  )
    return risk('reads');
  return reading && !isTool ? risk('grave') : judgeUnknown(program, args);
}

const ownEntry = <Value>(table: Record<string, Value>, name: string): Value | undefined =>
  Object.hasOwn(table, name) ? table[name] : undefined;

function findSubcommand(subcommands: Record<string, ReadingProgram>, args: Word[]) {
  for (const count of [2, 1]) {
    const name = args.slice(0, count).map(({ text }) => text);
    const program = name.length === count && ownEntry(subcommands, name.join(' '));
    if (program) return { program, args: args.slice(count) };
  }
  return null;
}

/** Null when the program would do more than read. */
function judgeReading(program: ReadingProgram, given: Word[], folder: string): Risk | null {
  const { options, operands, only, joins } = program;
  // A file may be called "-delete".
  const mayBeOptions = given.some(({ text, isPattern }) => isPattern && /^[*?[]/.test(text));
  if (mayBeOptions && !program.bearsAnyName) return null;
  const args = joins ? joinValues(given, joins) : given;
  const isKnown = args.every(({ text }) => {
    if (text.startsWith('-') && text !== '-') return options ? options.test(text) : only !== undefined;
    return operands === 'none' ? false : !operands || operands.test(text);
  });
  if (!isKnown || (only && !only(args.map(({ text }) => text)))) return null;
  const isDeep = args.some(({ text }) => program.searchesFolders?.test(text));
  const files = shownFiles(program, args).map((file) => ({ ...file, isPattern: file.isPattern || isDeep }));
  const contents = combineRisks(files.map((file) => judgeRead(file, folder)));
  const shown = { ...contents, startsPrograms: program.startsPrograms ?? false };
  // Without a folder it takes all that is here.
  return program.showsSecrets || (isDeep && !files.length) ? atLeast('risky', shown) : shown;
}

function joinValues(args: Word[], joins: RegExp): Word[] {
  const joined: Word[] = [];
  for (const arg of args) {
    const last = joined.at(-1);
    if (last && !arg.isPattern && joins.test(last.text))
      joined[joined.length - 1] = { ...arg, text: last.text + arg.text };
    else joined.push(arg);
  }
  return joined;
}

/** The rights of another user make secrets readable, so even reading has to be wanted. */
function judgeAsRoot(args: Word[], folder: string): Risk {
  const rest = args[0]?.text === '-n' ? args.slice(1) : args;
  const [first, ...others] = rest;
  const program = first && nameOf(first);
  if (!program || program.startsWith('-') || program === 'sudo') return risk('grave');
  const inner = judgeProgram(program, others, folder);
  if (inner.level !== 'reads') return inner;
  const operands = others.filter(({ text }) => !text.startsWith('-')).map(({ text }) => text);
  return atLeast('revertible', { ...inner, targets: operands });
}

/** Of log files anybody may take all at once; elsewhere a pattern could catch a secret. */
const plainPattern = /^\/var\/log\/|\.(log|conf|txt|md|service|csv|out|err)(\.\d+|\.gz|\*)*$/;

function judgeRead({ text, isPattern }: Word, folder: string): Risk {
  // "HEAD:.env", "--file=.env"
  const paths = [text, ...text.split(/[:=]/)].map((part) => resolvePath(folder, part));
  const isSecret = paths.some(holdsSecrets) || (isPattern && !plainPattern.test(paths[0] ?? ''));
  return isSecret
    ? risk('risky', [text])
    : { ...risk('reads'), files: [{ path: text, folder, isWritten: false }] };
}

function judgeWrite({ text, isPattern }: Word, folder: string): Risk {
  const path = resolvePath(folder, text);
  return isPattern || isDelicate(path) || isScript(path)
    ? risk('grave')
    : { ...risk('risky', [text]), files: [{ path: text, folder, isWritten: true }] };
}

/** Written to, "/dev/null" stays what it is; moved or removed it is gone. */
const judgeChange = (file: Word, folder: string): Risk =>
  /^\/dev(\/|$)/.test(resolvePath(folder, file.text)) ? risk('grave') : judgeWrite(file, folder);

/** Words that turn a program nobody knows into one that destroys, or that runs what it is given. */
const graveWords =
  /^(rm|rmdir|unlink|shred|dd|mk\w*fs.*|mkswap|\w*fdisk|gdisk|sgdisk|parted|wipefs|blkdiscard|hdparm|nvme|zpool|zfs|[lvp]v(remove|reduce|resize)|vg\w+|mdadm|cryptsetup|losetup|dmsetup|u?mount|swapoff|shutdown|reboot|halt|poweroff|init|telinit|kexec|ip6?tables.*|nft|ufw|firewall-cmd|ifdown|ifup|nmcli|netplan|route|passwd|chpasswd|(user|group)(add|del|mod)|(add|del)(user|group)|visudo|chage|chsh|vipw|crontab|at|batch|kill\w*|pkill|skill|su|sudo|doas|runuser|env|nice|ionice|nohup|timeout|time|xargs|parallel|watch|setsid|stdbuf|exec|eval|cd|pushd|popd|builtin|command|source|chroot|unshare|nsenter|(ba|da|k|z|c|tc|fi|a|r)?sh|busybox|toybox|flock|script|strace|gdb|systemd-run|ssh|scp|sftp|rsync|nc|ncat|netcat|socat|telnet|ftp|mail\w*|sendmail|drop\w*|truncate|delete|del|remove|purge|prune|destroy|wipe|erase|format|reset|flush\w*|uninstall|terminate|clean|if|then|else|fi|for|while|until|do|done|case|esac|function|select|coproc|!|\[\[)$/i;

function judgeUnknown(program: string, args: Word[]): Risk {
  const words = [program, ...args.map(({ text }) => text)];
  const isClear =
    /^[\w./~+-]*\w$/.test(program) &&
    args.every(({ text, isPattern, isQuoted }) => !isPattern && !isQuoted && /^[\w@%+=:,./-]+$/.test(text));
  const isGrave = words.some((word) =>
    word.split(/[/=:,]/).some((part) => graveWords.test(part.replace(/^-+/, ''))),
  );
  return isClear && !isGrave ? risk('unknown', [], [words.join(' ')]) : risk('grave');
}
