import { quoteForShell } from '#modules/velmora-ssh/quote-for-shell.ts';
import {
  NotUnderstood,
  nameOf,
  readCommandLine,
  type SimpleCommand,
  textOf,
  type Word,
} from './command-line.ts';
import { isElsewhere } from './places.ts';
import { type Reading, readArguments, type Value } from './usage.ts';
import { isAnchor } from './value-kinds.ts';

/** How a command is tried without asking. */
export interface Look {
  /**
   * For a shell in which "look" runs a text that the server's kernel lets only look. All else are known programs that
   * need a service: they stand there as they were understood, each word in quotes, so no shell can read them otherwise.
   */
  script: string;
  /** All of it, where the kernel has to prove all and no sudo is needed: then it starts without a further shell. */
  alone?: string;
  /** Others hear of these. The user must have written them. */
  addresses: string[];
  /** Without the kernel's help nothing but the known programs may run. */
  needsKernel: boolean;
}

/** Only where the shell looks for a command: "grep sudo" looks for the word. */
const startsSudo =
  /(^|[\n;&|({`!]|\b(do|then|else|if|elif|while|until|time))[ \t]*(\w+=[\w./:-]*[ \t]+)*sudo\s/;

const lookAt = (source: string, trusted = ''): string => {
  const as = startsSudo.test(source) ? 'root' : 'user';
  return `look ${as} '${trusted}' ${quoteForShell(source)}`;
};

/** For what only the kernel can prove. */
export const lookAlone = (source: string): Look => {
  const script = lookAt(source);
  return {
    script,
    ...(script.startsWith('look user') && { alone: source }),
    addresses: [],
    needsKernel: true,
  };
};

/** The shell remembers them for what stands behind, and each part runs in a shell of its own. */
const changesShell =
  /^(\w+\+?=|(cd|export|set|source|\.|alias|exec|eval|unset|shopt|declare|trap|umask|ulimit)$)/;

export function readLook(source: string): Look {
  const line = readLine(source);
  if (!line) return lookAlone(source);
  const parts = line.map((command, at) => {
    const before = command.joint === '|' ? (line[at - 1] ?? null) : null;
    const hasEntered = line.slice(0, at).some(({ words }) => words[0]?.text === 'cd');
    return { command, known: readKnown(command, before, hasEntered, line[at + 1]?.joint === '|') };
  });
  const isEntwined = parts.some(
    ({ command, known }) => !known && changesShell.test(command.words[0]?.text ?? ''),
  );
  if (isEntwined || !parts.some(({ known }) => known)) return lookAlone(source);
  let script = '';
  let looking: string | null = null;
  for (const { command, known } of parts) {
    // What stands together in one pipe looks together.
    if (!known && looking !== null && command.joint === '|') {
      looking += ` | ${command.source}`;
      continue;
    }
    if (looking !== null) script += lookAt(looking);
    looking = null;
    script += command.joint === '' ? '' : ` ${command.joint} `;
    if (known) script += known.script;
    else looking = command.source;
  }
  if (looking !== null) script += lookAt(looking);
  const known = parts.flatMap((part) => part.known ?? []);
  if (known.some((each) => each.isAided)) script = `${lookAt('true')} && { ${script}; }`;
  return {
    script,
    addresses: known.flatMap(({ addresses }) => addresses),
    needsKernel: known.length < parts.length || known.some(({ needsKernel }) => needsKernel),
  };
}

function readLine(source: string): SimpleCommand[] | null {
  try {
    return readCommandLine(source);
  } catch (error) {
    if (error instanceof NotUnderstood) return null;
    throw error;
  }
}

/** Others may take settings, or parts of themselves, from the folder that they are in, and that may be anybody's. */
const worksAnywhere =
  /^(cd|sudo|timeout|uptime|uname|whoami|pwd|nproc|hostname|date|free|df|ps|pgrep|systemctl|journalctl|ss|docker|echo|true|git|wc|head|tail|sort|uniq|cut|tr)$/;

/** "echo | ..." ends the input of a program that would wait for it. */
const isSilent = ({ words, joint }: SimpleCommand): boolean =>
  joint !== '|' && /^(echo( -n| Q| QUIT)?|true)$/.test(words.map(({ text }) => text).join(' '));

/** Null: not in the table, so the kernel has to prove it. */
function readKnown(
  command: SimpleCommand,
  before: SimpleCommand | null,
  hasEntered: boolean,
  isPiped: boolean,
): (Look & Pick<Known, 'isAided'>) | null {
  const { words, redirections } = command;
  if (redirections === null || words.some(({ text, isPattern }) => isPattern || text.includes('\0')))
    return null;
  // There "cd" may only count for itself. Passwords of jobs and services are hidden from the model only as they stand.
  if (/^cd |\b(crontab|systemctl .*cat|git .*remote) /.test(textOf(words)) && (before || isPiped))
    return null;
  const input = !before || redirections.includes('<') ? 'none' : isSilent(before) ? 'empty' : 'any';
  const found = readProgram(words, hasEntered, input);
  if (!found) return null;
  const written = `${words.map(writtenAnew).join(' ')}${redirections}`;
  const { opens, ...rest } = found;
  return {
    ...rest,
    script: opens ? lookAt(written, opens) : written,
    needsKernel: opens !== '' || found.isAided,
  };
}

const writtenAnew = ({ text }: Word): string => {
  const home = /^~(\/|$)/.exec(text)?.[0] ?? '';
  const rest = text.slice(home.length);
  return home + (rest || !home ? quoteForShell(rest) : '');
};

interface Known {
  addresses: string[];
  /** Git, which may read its project. */
  opens: string;
  isAided: boolean;
}

function readProgram(
  words: Word[],
  hasEntered: boolean,
  given: Reading['input'],
  isAsRoot = false,
): Known | null {
  const [first, ...args] = words;
  const program = first && nameOf(first);
  if (!program || (hasEntered && !worksAnywhere.test(program))) return null;
  // Composing, a shell's function stands in its place: nothing else may start it.
  // Root would do what settings say that belong to somebody else.
  if (isAsRoot && /^pg_/.test(program)) return null;
  if (isAsRoot && (program === 'sudo' || /^docker compose/.test(textOf(words)))) return null;
  for (const { command, input, values, marks, heardBy } of readArguments(program, args)) {
    if (!command && (given === 'any' ? input !== 'any' : given === 'empty' && input === 'none')) continue;
    const addresses = readAddresses(values);
    const started = command ? readProgram(command, hasEntered, given, true) : null;
    if (!addresses || (command && !started)) continue;
    return {
      addresses: [...addresses, ...heardBy, ...(started?.addresses ?? [])],
      opens: marks.includes('opens') ? program : (started?.opens ?? ''),
      isAided: marks.includes('aided') || started?.isAided === true,
    };
  }
  return null;
}

/**
 * Null: one is unclear, or may be an order. Several would tell one machine of another, by the choice among all that the
 * user has pasted.
 */
function readAddresses(values: Value[]): string[] | null {
  const addresses: string[] = [];
  for (const { kind, word } of values) {
    if (/^(place|folder)$/.test(kind) && ['~', '/'].some((folder) => isElsewhere(folder, word.text)))
      return null;
    if (!/^(address|site|front)$/.test(kind)) continue;
    const address = judgeAddress(word.text, kind);
    if (address === null || (/^(site|front)$/.test(kind) && !address)) return null;
    // Any other page may do something.
    if (kind === 'front' && /[^:/]\/./.test(address)) return null;
    if (address) addresses.push(address);
  }
  return new Set(addresses.map((address) => address.replace(/:\d+$/, ''))).size > 1 ? null : addresses;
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
