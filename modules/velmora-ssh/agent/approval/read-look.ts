import { quoteForShell } from '#modules/velmora-ssh/quote-for-shell.ts';
import { readCommandLine } from './command-line.ts';
import { namesOfServices } from './known-programs.ts';
import { isElsewhere } from './places.ts';
import { readArguments, type Value } from './usage.ts';
import { isHarmless } from './value-kinds.ts';

/** What runs unasked, written anew as it was understood: each word in quotes, so no shell can read it otherwise. */
export interface Look {
  script: string;
  /** Others hear of these. The user must have written them. */
  addresses: string[];
}

/** A line of known programs alone. All else only the server's kernel can prove to be a look. */
export function readLook(source: string): Look | null {
  const look: Look = { script: '', addresses: [] };
  const line = readCommandLine(source);
  for (const { words, joint, redirections } of line ?? []) {
    const isPlain = redirections !== null && !words.some(({ isPattern }) => isPattern);
    const known = isPlain && readProgram(words.map(({ text }) => text));
    if (!known || known.marks.some((mark) => mark.startsWith('+'))) return null;
    look.script += `${joint && ` ${joint} `}${known.script}${redirections}`;
    look.addresses.push(...known.addresses);
  }
  return line && look;
}

/** A program by the arguments that it really gets. What a look has started can look by itself, unless it needs a service. */
export function readProgram(texts: string[], isStarted = false): (Look & Known) | null {
  const known = findProgram(texts, isStarted);
  const script = known?.words.map(isStarted ? quoteForShell : writtenAnew).join(' ');
  return known && { ...known, script: `${script}${known.marks.includes('|') ? '' : ' </dev/null'}` };
}

const writtenAnew = (text: string): string => {
  const home = /^~(\/|$)/.exec(text)?.[0] ?? '';
  const rest = text.slice(home.length);
  return home + (rest || !home ? quoteForShell(rest) : '');
};

const firstWords: [program: RegExp, ...words: string[]][] = [
  // Whoever listens in place of a service gets no saved login, and no owner of an address hears of it.
  [/^curl$/, '-q', '--proto-redir', '=https'],
  [/^(mysql|mariadb)/, '--protocol=socket'],
  [/^(arp|chronyc|lsof)$/, '-n'],
  [/^pip/, '--disable-pip-version-check'],
  // Its users could have put functions in the place of its own.
  [/^psql$/, '-Xqc', 'set search_path = pg_catalog; set statement_timeout = 60000'],
];

interface Known {
  addresses: string[];
  marks: string[];
  words: string[];
}

function findProgram([first = '', ...args]: string[], isStarted: boolean, starter = ''): Known | null {
  const program = first.replace(/^(\/usr(\/local)?)?\/s?bin\//, '');
  // Composing, a shell's function stands in its place: nothing else may start it.
  // Root would do what settings say that belong to somebody else.
  // In a container nobody knows whether pm2 runs, which would start itself.
  const text = [starter, program, ...args].join(' ');
  if (/^((sudo|timeout) (pg_|pm2|sudo |docker compose)|docker pm2)/.test(text)) return null;
  for (const { command, values, marks } of readArguments(program, args)) {
    const addresses = readAddresses(values);
    const started = command
      ? findProgram(command, isStarted && program !== 'docker', program)
      : { addresses: [], words: [], marks: [] };
    if (!addresses || !started || (!command && isStarted && !namesOfServices.test(program))) continue;
    return {
      addresses: [...addresses, ...marks.filter((mark) => mark.startsWith('@')), ...started.addresses],
      words: [
        program,
        ...firstWords.flatMap(([name, ...words]) => (name.test(program) ? words : [])),
        ...args.slice(0, args.length - (command?.length ?? 0)),
        ...started.words,
      ],
      marks: [...marks, ...started.marks],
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
  for (const { kind, text: written } of values) {
    const text = written
      .replace(/^(Host: |(_dmarc|(default|google|mail|selector[12])\._domainkey)\.)/, '')
      // By these a service tells how it is, and does nothing else.
      .replace(/(?<=\w\/)((api|v\d)\/)*(health(z|check)?|status|ping|version)$/, '');
    if (/^(place|folder)$/.test(kind) && ['~', '/'].some((folder) => isElsewhere(folder, text))) return null;
    // With a number behind it most take this machine for another name, which could tell anything.
    if (!/^(address|front)$/.test(kind) || isHarmless(text.replace(/^https?:\/\/|\/$/g, ''))) continue;
    // A page may do something, also if only its head is asked for.
    if (!/^(https?:\/\/)?[a-z\d][a-z\d.-]*(:\d+)?\/?$/.test(text)) return null;
    // Which of these records of a domain is asked for tells as much as a second request.
    addresses.push(...(written.includes('_') ? [text, text] : [text]));
  }
  return new Set(addresses.map((address) => address.replace(/:\d+$/, ''))).size > 1 ? null : addresses;
}
