import {
  containerId,
  NotUnderstood,
  nameOf,
  plainWord,
  readCommandLine,
  type SimpleCommand,
  textOf,
  type Word,
  withFolders,
} from './command-line.ts';
import { judgeUnclear, mostFiles } from './judge-unclear.ts';
import { asksForVersion } from './known-programs.ts';
import { holdsSecrets, isElsewhere, isOpen, isSpecial, resolvePath } from './places.ts';
import { type FileUse, type Risk, risk, type TouchedFile } from './risk.ts';
import { type Reading, readArguments, type Value } from './usage.ts';
import { whoeverIsMet } from './user-words.ts';
import { isAnchor } from './value-kinds.ts';

/** What a command line may do, by what can be proven of it. A model's word for it counts for nothing. */
export function judgeCommand(source: string): Risk {
  try {
    const line = readCommandLine(source);
    const looks = line && judgeLine(line, home);
    return looks && looks.files.length <= mostFiles ? risk('reads', looks) : judgeUnclear(source, line);
  } catch (error) {
    if (error instanceof NotUnderstood) return risk('grave');
    throw error;
  }
}

/** What a command that only reads touches. */
type Looks = Pick<Risk, 'files' | 'addresses'>;

interface Place {
  /** A "cd" before may have failed. */
  folders: string[];
  isAsRoot: boolean;
}

const home: Place = { folders: ['~'], isAsRoot: false };
const isAtHome = ({ folders }: Pick<Place, 'folders'>): boolean => folders.every((folder) => folder === '~');
const join = (parts: Looks[]): Looks => ({
  files: parts.flatMap(({ files }) => files),
  addresses: parts.flatMap(({ addresses }) => addresses),
});

/** Null: something there does more than read, or isn't known. */
function judgeLine(line: SimpleCommand[], start: Place): Looks | null {
  const found: Looks[] = [];
  for (const { command, folders, before, isPiped } of withFolders(line, start.folders)) {
    // There it may only count for itself.
    if ((isPiped || command.isGrouped) && command.words[0]?.text === 'cd') return null;
    const looks = judge(command, before, { ...start, folders });
    if (!looks) return null;
    found.push(looks);
  }
  return join(found);
}

function judge(command: SimpleCommand, before: SimpleCommand | null, place: Place): Looks | null {
  const { words, reads, writes } = command;
  // The shell itself looks there for files.
  const isLookedUp = ({ text, isPattern }: Word) =>
    isPattern && place.folders.some((folder) => isElsewhere(folder, text));
  if (words.some(isLookedUp)) return null;
  if (!writes.every(({ text }) => text === '/dev/null')) return null;
  if (words[0]?.text === 'cd' && !words[0].isQuoted) {
    const [, word, ...more] = words;
    const isPlain =
      word?.isExact &&
      !more.length &&
      !reads.length &&
      !word.isPattern &&
      /^(?!\/\/|.*\/\.\.)[~/][^\0]*$/.test(word.text);
    return isPlain ? judgeValues([{ kind: 'name', word }], place, false) : null;
  }

  const input = reads.filter(({ text }) => text !== '/dev/null');
  if (input.some(({ text, isPattern }) => isPattern || text === '-' || text.includes('\0'))) return null;
  const isGiven = input.length > 0 || (before !== null && !isSilent(before));
  const given = isGiven ? 'any' : before ? 'empty' : 'none';
  const files = judgeValues(
    input.map((word) => ({ kind: 'file', word })),
    place,
    false,
  );
  const looks =
    words[0]?.text === 'xargs' && before && !reads.length
      ? judgeXargs(words.slice(1), before, place)
      : judgeProgram(words, place, given);
  return files && looks && join([files, looks]);
}

/** Only what `find` and "docker ps -q" give is known to be names and nothing else. */
function judgeXargs(args: Word[], { words, isGrouped }: SimpleCommand, place: Place): Looks | null {
  const command = args.slice(args.findIndex(({ text }) => !/^-[0r]+$/.test(text)));
  const options = textOf(args.slice(0, args.length - command.length));
  const source = textOf(words);
  // Without any names some start it all the same.
  const alone = command.length ? judgeStarted(command, place, 'none') : null;
  // Behind them "find" would take the rest for its own.
  const isCut = command.some(({ text }) => /^[;+]$|\{\}/.test(text));
  if (isGrouped || !alone || isCut) return null;
  if (/^(sudo )?docker ps -(q|aq|qa)$/.test(source))
    return judgeProgram([...command, { ...plainWord(containerId), isPattern: true }], place, 'none');
  // With blanks in them they may be more words, which only "ls" can't take for anything bad. A complaint repeats words.
  const isPlain = command[0]?.text === 'ls' && words.every(({ text }) => !/[\s'"\\]/.test(text));
  const isWhole = options.includes('0') || isPlain;
  const showsMore = words.some(({ text }) => /^-(printf|exec|ls)$/.test(text));
  if (!isWhole || showsMore || !/^(sudo )?find( |$)/.test(source)) return null;
  const each = ['{}', '+'].map((text) => plainWord(text, false));
  const looks = judgeProgram([...words, plainWord('-exec'), ...command, ...each], place, 'none');
  return looks && join([alone, looks]);
}

/** "echo | ..." ends the input of a program that would wait for it. */
const isSilent = ({ words, joint, isGrouped }: SimpleCommand): boolean =>
  joint !== '|' && !isGrouped && /^(echo( -n| Q| QUIT)?|true)$/.test(words.map(({ text }) => text).join(' '));

/** As the program behind it does alone. */
const runsAnother =
  /^((LC_ALL|LANG)=(C|POSIX|C\.UTF-8)|time|nice( -n ?\d+)?|ionice( -c ?[23])?( -n ?\d)?) (?=[a-z/])/;

/** Others may take settings, or parts of themselves, from the folder that they are in. */
const worksAnywhere =
  /^(ls|stat|readlink|realpath|basename|dirname|tree|du|df|find|file|\[|test|which|type|wc|(md5|sha\d+)sum|z?cat|tac|nl|head|tail|less|more|tar|z?[ef]?grep|sort|uniq|cut|tr|column|awk|sed|jq|diff|uptime|uname|whoami|pwd|nproc|hostname|date|free|ps|pgrep|id|systemctl|journalctl|ss|curl|nginx|git|docker|podman|kubectl|echo|printf|sleep|true)$/;

/** By another program, which knows nothing of the way in which the shell starts these: `sudoWithoutQuestion`, `composeWithoutFiles`. */
const judgeStarted = (words: Word[], place: Place, given: Reading['input']): Looks | null =>
  /^(sudo|docker compose)\b/.test(textOf(words)) ? null : judgeProgram(words, place, given);

function judgeProgram(words: Word[], place: Place, given: Reading['input']): Looks | null {
  const [first, ...args] = words;
  const program = first && nameOf(first);
  if (!program) return null;
  const [option, ...rest] = args;
  if (program === 'sudo') {
    if (first.text !== program) return null;
    const other = { ...place, isAsRoot: true };
    if (option?.text === '-l' && !rest.length) return join([]);
    if (option?.text === '-n') return judgeProgram([first, ...rest], place, given);
    if (option?.text === '-u' && /^[a-z][\w-]*$/.test(rest[0]?.text ?? ''))
      return judgeProgram([first, ...rest.slice(1)], other, given);
    return judgeStarted(args, other, given);
  }
  if (program === 'timeout')
    return /^\d\d?s?$/.test(option?.text ?? '') ? judgeStarted(rest, place, given) : null;
  // With any other word in front it starts what it names, and "-v" is for that.
  if (program === 'command')
    return /^-[vV]$/.test(option?.text ?? '') ? judgeKnown('which', rest, place, given) : null;
  const wrapper = runsAnother.exec(textOf(words))?.[0];
  if (wrapper) return judgeStarted(words.slice(wrapper.split(' ').length - 1), place, given);
  if (program === 'find') return judgeFind(args, place, given);
  // In the folder of a project many a program runs what its settings name, whatever it is asked.
  if (option && !rest.length && isAtHome(place) && asksForVersion(program, option.text))
    return given === 'any' ? null : join([]);
  if (!isAtHome(place) && !worksAnywhere.test(program)) return null;
  // Root would do what the settings of a project say that belongs to somebody else.
  if (place.isAsRoot && program === 'git') return null;
  if (option?.text === 'compose' && (first.text !== 'docker' || place.isAsRoot)) return null;
  // It may fill the disk, and what a program behind sudo has started can't be stopped in time.
  if (place.isAsRoot && program === 'sort') return null;
  return judgeKnown(program, args, place, given);
}

function judgeKnown(program: string, args: Word[], place: Place, given: Reading['input']): Looks | null {
  for (const { values, isDeep, hasLateOptions, input, isHeard } of readArguments(program, args)) {
    if (hasLateOptions && !isAtHome(place)) continue;
    if (given === 'any' ? input !== 'any' : given === 'empty' && input === 'none') continue;
    // Without a folder it takes all that is here.
    const isHere = isDeep && !values.some(({ kind }) => kind === 'file');
    const all = isHere ? [...values, { kind: 'file', word: plainWord('.') }] : values;
    const looks = judgeValues(all, place, isDeep);
    const files = looks && conditions(program, args, place);
    if (files) return join([looks, { files, addresses: isHeard ? [whoeverIsMet] : [] }]);
  }
  return null;
}

/** What these show and start depends on the host. Null where it can't be looked up. */
function conditions(program: string, args: Word[], { folders, isAsRoot }: Place): TouchedFile[] | null {
  const texts = args.map(({ text }) => text);
  const file = (use: FileUse, path: string) =>
    folders.map((folder) => ({ path, isPattern: use === 'all shown', folder, use, isAsRoot }));
  // BSDs show environments then, take the number for the pattern, and old Unixes any word for the machine's new name.
  const foreign: Record<string, RegExp> = { ps: /^-\w*e/, grep: /^-\w*C$/, hostname: /^/ };
  const isForeign = foreign[program.replace(/^z?[ef]?grep$/, 'grep')];
  if (isForeign && texts.some((text) => isForeign.test(text))) return file('on linux', '.');
  // All of its settings, lists of keys among them.
  if (program === 'nginx' && /T/.test(texts.join())) return file('all shown', '/etc/nginx/*');
  if (program !== 'git') return [];
  const subcommand = texts.findIndex((text, at) => !text.startsWith('-') && texts[at - 1] !== '-C');
  const [project = '.', ...more] = texts.slice(0, subcommand).filter((_, at) => texts[at - 1] === '-C');
  const isCompared = texts.some((text) => /^(status|diff)$/.test(text));
  return more.length || project.includes('\x01') ? null : file(isCompared ? 'compared' : 'project', project);
}

/** No device is called "x.log". That has to be asked before the command, where "-true" stands. */
function findsPlainFiles(words: Word[]): boolean {
  const texts = words.map(({ text }) => text);
  const isTest = (text: string, at: number) =>
    /^-type f$|^-i?name [\w*-]*\.\w+$/.test(`${text} ${texts[at + 1]}`);
  const before = texts.slice(0, texts.findIndex(isTest));
  return (
    texts.some(isTest) &&
    !texts.some((text) => /^(-o|-or|-not|!|,)$/.test(text)) &&
    !before.some((text) => /^-(true|print0)$/.test(text))
  );
}

/** What stands between "-exec" and ";" is a command, run with each file in place of "{}". */
function judgeFind(args: Word[], place: Place, given: Reading['input']): Looks | null {
  // These are folders to some, and begin the tests for others.
  if (args.some(({ text }) => /^(-|[(!].+)$/.test(text))) return null;
  const firstTest = args.findIndex(({ text }) => /^[-(!]/.test(text) && !/^-[LHP]$/.test(text));
  const start = (firstTest < 0 ? args : args.slice(0, firstTest)).filter(({ text }) => !text.startsWith('-'));
  const found: Looks[] = [];
  const rest = [...args];
  for (;;) {
    const at = rest.findIndex(({ text }) => text === '-exec');
    if (at < 0) break;
    const end = rest.findIndex(({ text }, index) => index > at && /^[;+]$/.test(text));
    const takesAll = rest[end]?.text === '+';
    // Behind anything else some take the "+" for an argument, and all that follows.
    if (end < 0 || (takesAll && rest[end - 1]?.text !== '{}')) return null;
    const command = rest.splice(at, end - at + 1, plainWord('-true')).slice(1, -1);
    // Within a longer word a name could lead anywhere, or be a part of a script. Without any, the command has nothing to
    // do with the files but their number, which a request to another machine would tell.
    const names = command.filter(({ text }) => text.includes('{}'));
    if (!names.length || names.some(({ text }) => text !== '{}')) return null;
    for (const folder of start.length ? start : [plainWord('.')]) {
      const name = { ...folder, text: `${folder.text}\x01` };
      const each = command.map((word) => (word.text === '{}' ? name : word));
      const looks = judgeStarted(each, place, 'none');
      // An option before several names would take only the first.
      if (!looks || (takesAll && !judgeStarted([...each, name], place, 'none'))) return null;
      if (found.length === mostFiles) return null;
      found.push(looks);
    }
  }
  // Old copies of systems have devices, too, which are none to open.
  const opensAll = found.some(({ files }) => files.some(({ use }) => use === 'all opened'));
  if (opensAll && !findsPlainFiles(rest)) return null;
  const isFollowing = found.length > 0 && rest.some(({ text }) => text === '-L');
  const own = isFollowing ? null : judgeKnown('find', rest, place, given);
  return own && join([own, ...found]);
}

function judgeValues(values: Value[], place: Place, isDeep: boolean): Looks | null {
  const looks: Looks = { files: [], addresses: [] };
  for (const { kind, word } of values) {
    if (/^(address|site|front)$/.test(kind)) {
      const address = judgeAddress(word.text, kind);
      if (address === null || (/^(site|front)$/.test(kind) && !address)) return null;
      // Any other page may do something.
      if (kind === 'front' && /[^:/]\/./.test(address)) return null;
      if (address) looks.addresses.push(address);
    } else if (/^(open|held)$/.test(kind)) {
      if (word.text.includes('/') && isElsewhere('~', word.text)) return null;
    } else if (/^(file|name|opened|certificate)$/.test(kind)) {
      // To some it is no input but a file like any other, and in a folder of others that may lead anywhere.
      if (word.text === '-' && !isAtHome(place)) return null;
      if (word.text === '-') continue;
      const isAll = isDeep || word.text.endsWith('\x01');
      const contents = kind === 'file' ? 'shown' : 'opened';
      const use: FileUse = kind === 'name' ? 'named' : isAll ? `all ${contents}` : contents;
      const path = word.text.replace('\x01', '');
      if (place.folders.some((folder) => isElsewhere(folder, path))) return null;
      const paths = place.folders.map((folder) => resolvePath(folder, path));
      if (!paths.every((each) => mayUse(each, kind))) return null;
      // All that lies in it is opened, devices too.
      if (use === 'all opened' && paths.includes('/')) return null;
      // The names that a pattern stands for may look like options.
      if (use === 'named' && !/^[*?[]/.test(path)) continue;
      const isPattern = word.isPattern || !word.isExact;
      const file = { path, isPattern, use, isAsRoot: place.isAsRoot };
      looks.files.push(...place.folders.map((folder): TouchedFile => ({ ...file, folder })));
    }
  }
  // What one machine hears of another is the choice of a word among all that the user has pasted.
  if (new Set(looks.addresses.map((address) => address.replace(/:\d+$/, ''))).size > 1) return null;
  return looks;
}

function mayUse(path: string, kind: string): boolean {
  if (kind === 'file') return isOpen(path);
  if (kind === 'name') return true;
  // In place of a file some programs take an address.
  return (
    !isSpecial(path) && !path.includes(':') && (kind === 'certificate' || isOpen(path) || !holdsSecrets(path))
  );
}

/** With a number behind it most take it for another name, which could tell anything. */
const thisMachine = /^(localhost|127\.0\.0\.1|::1)$/;
/**
 * Many a service does what a page is for even if only its head is asked for, so "health" has those to look at unasked.
 * Some fetch an address that stands in the path, so nothing here may look like one.
 */
const ownPage =
  /^(https?:\/\/)?(localhost|127\.0\.0\.1)(:\d+)?((\/[\w-]*)+(\.(html?|php|txt|xml|json|ico|css|js|png|svg))?)?$/;

/** Empty when nothing leaves this machine; null when programs could differ in how they read it. */
function judgeAddress(address: string, kind: string): string | null {
  if (kind === 'address' && isAnchor(address)) return '';
  // For all but browsers a "/" is a part of the name, which would be looked up.
  if ((/^(site|front)$/.test(kind) ? ownPage : thisMachine).test(address)) return '';
  return /^(https?:\/\/)?[a-z\d][a-z\d.-]*(:\d+)?(\/[\w./%?=&~+,:-]*)?$/.test(address) ? address : null;
}
