import {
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
import { isAnchor } from './value-kinds.ts';

/** What a command line may do, by what can be proven of it. A model's word for it counts for nothing. */
export function judgeCommand(source: string): Risk {
  try {
    const line = readCommandLine(source);
    const looks = line && judgeLine(line, home);
    const isKnown = looks && looks.files.length <= mostFiles && !tellsOthers(source, looks.files);
    return isKnown ? risk('reads', looks) : judgeUnclear(source, line);
  } catch (error) {
    if (error instanceof NotUnderstood) return risk('grave');
    throw error;
  }
}

/** Those of web servers are root's. */
const logsOfOthers = /^\/(opt|usr\/local|var\/log\/(?!(nginx|apache2|httpd)\/)[^/]+)\//;

/**
 * Whose folder it is could put a secret there for a moment. He sees what runs next, and how much memory a program takes
 * that compares it with lines of his own: letter by letter, all of it.
 */
function tellsOthers(source: string, files: TouchedFile[]): boolean {
  const shown = files.filter(({ use }) => /shown$/.test(use));
  if (shown.length < 2 && !/\b(awk|sort)\b/.test(source)) return false;
  return shown.some(({ folder, path }) => logsOfOthers.test(resolvePath(folder, path)));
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
    const { words, reads, writes } = command;
    // The shell itself looks there for files.
    const isLookedUp = ({ text, isPattern }: Word) =>
      isPattern && folders.some((folder) => isElsewhere(folder, text));
    if (words.some(isLookedUp) || ![...reads, ...writes].every(({ text }) => text === '/dev/null'))
      return null;
    // There it may only count for itself.
    if (isPiped && words[0]?.text === 'cd') return null;
    const given = !before || reads.length ? 'none' : isSilent(before) ? 'empty' : 'any';
    const looks = judgeProgram(words, { ...start, folders }, given);
    if (!looks) return null;
    found.push(looks);
  }
  return join(found);
}

/** "echo | ..." ends the input of a program that would wait for it. */
const isSilent = ({ words, joint }: SimpleCommand): boolean =>
  joint !== '|' && /^(echo( -n| Q| QUIT)?|true)$/.test(words.map(({ text }) => text).join(' '));

/** Others may take settings, or parts of themselves, from the folder that they are in. */
const worksAnywhere =
  /^(cd|sudo|timeout|ls|stat|readlink|tree|du|df|find|file|\[|test|which|wc|cat|head|tail|z?grep|sort|uniq|cut|tr|column|awk|sed|jq|uptime|uname|whoami|pwd|nproc|hostname|date|free|ps|pgrep|systemctl|journalctl|ss|git|docker|echo|true)$/;

/**
 * The shell does these itself: `sudoWithoutQuestion` and `composeWithoutFiles` stand in place of the programs, which
 * whatever else starts them, or names their folder, would get.
 */
const isOfShell = /^(cd|sudo|docker compose)( |$)/;

function judgeProgram(words: Word[], place: Place, given: Reading['input'], isStarted = false): Looks | null {
  const [first, ...args] = words;
  const program = first && nameOf(first);
  if (!program) return null;
  if (isOfShell.test(textOf([plainWord(program), ...args])) && (isStarted || first.text !== program))
    return null;
  // Root would do what the settings of a project or a database say that belong to somebody else. "sort" may fill the disk,
  // and what a program behind sudo has started can't be stopped in time.
  if (place.isAsRoot && /^(git|psql|pg_\w+|sort)$/.test(program)) return null;
  // In the folder of a project many a program runs what its settings name, whatever it is asked.
  const isVersion = args.length === 1 && asksForVersion(program, args[0]?.text ?? '');
  if (isVersion && isAtHome(place) && given !== 'any') return join([]);
  if (!isAtHome(place) && !worksAnywhere.test(program)) return null;
  for (const reading of readArguments(program, args)) {
    const { command, input, values, hasLateOptions, isDeep, heardBy } = reading;
    if (hasLateOptions && !isAtHome(place)) continue;
    if (!command && (given === 'any' ? input !== 'any' : given === 'empty' && input === 'none')) continue;
    // Without a folder it takes all that is here.
    const isHere = isDeep && !values.some(({ kind }) => kind === 'file');
    const all = isHere ? [...values, { kind: 'file', word: plainWord('.') }] : values;
    const looks = judgeValues(all, place, isDeep);
    const files = lookUp(reading, place);
    const inner = { ...place, isAsRoot: place.isAsRoot || program === 'sudo' };
    const started = command ? judgeProgram(command, inner, given, true) : join([]);
    if (looks && files && started) return join([looks, started, { files, addresses: heardBy }]);
  }
  return null;
}

/** Null where it can't be looked up. */
function lookUp({ lookups, values }: Reading, { folders, isAsRoot }: Place): TouchedFile[] | null {
  const [project, ...more] = values.filter(({ kind }) => kind === 'project');
  if (more.length) return null;
  return lookups.flatMap((lookup) =>
    folders.map((folder): TouchedFile => {
      const isPattern = lookup.startsWith('/');
      const path = isPattern ? lookup : (project?.word.text ?? '.');
      return { path, isPattern, folder, use: isPattern ? 'all shown' : (lookup as FileUse), isAsRoot };
    }),
  );
}

const uses: Record<string, FileUse> = {
  file: 'shown',
  opened: 'opened',
  name: 'named',
  names: 'named',
  folder: 'named',
  project: 'named',
};

function judgeValues(values: Value[], place: Place, isDeep: boolean): Looks | null {
  const looks: Looks = { files: [], addresses: [] };
  for (const { kind, word } of values) {
    if (/^(address|site|front)$/.test(kind)) {
      const address = judgeAddress(word.text, kind);
      if (address === null || (/^(site|front)$/.test(kind) && !address)) return null;
      // Any other page may do something.
      if (kind === 'front' && /[^:/]\/./.test(address)) return null;
      if (address) looks.addresses.push(address);
    } else if (uses[kind]) {
      // To some it is no input but a file like any other, and in a folder of others that may lead anywhere.
      if (word.text === '-' && !isAtHome(place)) return null;
      if (word.text === '-') continue;
      const use = isDeep ? 'all shown' : uses[kind];
      const { text: path, isPattern } = word;
      if (place.folders.some((folder) => isElsewhere(folder, path))) return null;
      if (!place.folders.every((folder) => mayUse(resolvePath(folder, path), kind))) return null;
      // The names that a pattern stands for may look like options.
      if (use === 'named' && !/^[*?[]/.test(path)) continue;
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
  if (uses[kind] === 'named') return true;
  // In place of a file some programs take an address.
  return !isSpecial(path) && !path.includes(':') && (isOpen(path) || !holdsSecrets(path));
}

/** With a number behind it most take it for another name, which could tell anything. */
const thisMachine = /^(localhost|127\.0\.0\.1)$/;
/**
 * Many a service does what a page is for even if only its head is asked for, so "health" has those to look at unasked.
 * Some fetch an address that stands in the path, so nothing here may look like one.
 */
const ownPage =
  /^(https?:\/\/)?(localhost|127\.0\.0\.1)(:\d+)?((\/[\w-]*)+(\.(html?|php|txt|xml|json|ico|css|js|png|svg))?)?$/;

/** Empty when nothing leaves this machine; null when it is unclear, or may be an order: "/relay?turn=off". */
function judgeAddress(address: string, kind: string): string | null {
  if (kind === 'address' && isAnchor(address)) return '';
  // For all but browsers a "/" is a part of the name, which would be looked up.
  if ((/^(site|front)$/.test(kind) ? ownPage : thisMachine).test(address)) return '';
  return /^(https?:\/\/)?[a-z\d][a-z\d.-]*(:\d+)?(\/[\w./%~+,:-]*)?$/.test(address) ? address : null;
}
