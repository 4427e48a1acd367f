import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import type { AgentHost, AgentHosts } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { databaseQuestions } from './database-questions.ts';
import { knownPrograms } from './known-programs.ts';
import type { UserWords } from './user-words.ts';
import { usualCommands } from './usual-commands.ts';

/** Sees to it that no server hears from the assistant what another one has said (exfiltration by prompt injection). */
export interface Hearsay {
  /** What a text would tell its reader, which counts as told from now on. Null is the open internet. */
  weigh(reader: AgentHost | null, text: string, asker: Asker): Told;
}

export interface Told {
  /** Whose data it may be, where it is too much to pass unasked: "tells db-1". */
  reason: string | null;
  /** The user lets it pass. */
  allow(): void;
}

interface Asker {
  /** Of the prompt. */
  policy: ApprovalPolicy;
  words: UserWords;
}

/**
 * What may be told unasked in one chat, in letters that neither the reader nor the user has said. The shortest private key
 * has 43, and some pieces of it look like words. A key is told letter by letter, in pieces, or in words that stand for it. As
 * ordinary work does a little of each, they count apart; all readers count together, as many may belong to one.
 */
const most = { letters: 38, pieces: 32, words: 32 };
type Way = keyof typeof most;
const ways = Object.keys(most) as Way[];
const nothing = (): Record<Way, number> => ({ letters: 0, pieces: 0, words: 0 });

/** What counts how much, in letters, and what would pass without it. */
const weights = {
  /** A key as it stands, encoded, in pieces, or letter by letter. */
  letter: 1,
  /** A key in digits, also hexadecimal ones, or in Chinese letters that stand for them. Ordinary texts are full of both. */
  digit: 7 / 10,
  /** Pieces of a key that look like a short word, "vzit", and what another server has said in plain words, such as passwords. */
  shortWord: 3 / 2,
  /** By the square of its length: a code of words that nobody has said, by the hundred. */
  longWord: 10,
  /** By the square of its length: a key that another server's own `tr` has written as "njmfnlnimjml". Most names are shorter. */
  copiedWord: 1 / 36,
  /** The same, written as "∀∁∂∃". */
  copiedSign: 1 / 3,
  /** A long text that is told by choosing among words that the reader knows. */
  knownWord: 1 / 32,
  /** A key in numbers that come again and again, such as the lengths of pauses. */
  knownPiece: 5 / 16,
  /** A long text in marks, as in Morse's code. */
  mark: 1 / 32,
  /** At most: a key in commands that stand for its digits, each told again and again. Ordinary work repeats some, too. */
  heardText: 1,
  /** At least: a text that is told by who hears a command, of very many. */
  spreadText: 1 / 4,
};
const mostNames = 5;

/** In place of a host's id */
const library = 'library';
const internet = 'internet';

export function createHearsay({ messages }: AIConversation, hosts: AgentHosts): Hearsay {
  const read = new WeakSet<object>();
  /** Who has said what, by the ids of hosts. */
  const sources = new Map<string, { name: string; words: Set<string> }>();
  /** The names and addresses of all servers at work here: each may hear of the others. */
  const atWork = new Set<string>();
  /** The words and whole texts that each one has heard. */
  const readers = new Map<string, Set<string>>();
  let sums = nothing();
  /** What has counted once tells hardly anything more, whoever hears it. */
  const countedWords = new Set<string>();
  const countedTexts = new Map<string, Record<Way, number>>();

  /** The record tells of all that the model may know, also by a summary or from an earlier chat. */
  function readOn(): void {
    for (const message of messages) {
      const found = saidIn(message);
      if (!found || read.has(found.record)) continue;
      read.add(found.record);
      const { hostId: id = library, hostName: name = nameOf(id) } = found;
      if (!sources.has(id)) introduce(findHost(id));
      const source = sources.get(id) ?? { name, words: new Set() };
      sources.set(id, source);
      for (const word of allIn(found.text)) source.words.add(word);
    }
  }

  function findHost(id: string): AgentHost | null {
    try {
      return hosts.find({ hostId: id, sessionId: undefined });
    } catch {
      return null;
    }
  }
  const nameOf = (id: string) => findHost(id)?.name ?? id;

  function introduce(host: AgentHost | null): void {
    if (host) for (const word of wordsIn(`${host.name} ${host.machine}`)) atWork.add(word);
  }

  /** Where nobody is asked, any command can send all that it finds anywhere. */
  function isGuarded(id: string, policy: ApprovalPolicy): boolean {
    if (id === library) return policy !== 'auto';
    const host = findHost(id);
    return !host || (host.policy ?? policy) !== 'auto';
  }

  return {
    weigh(host, text, { policy, words }) {
      readOn();
      const id = host?.id ?? internet;
      if (!readers.has(id)) introduce(host);
      const reader = readers.get(id) ?? new Set();
      readers.set(id, reader);
      const itsOwn = sources.get(id)?.words;
      const isName = (part: string) => /\d/.test(part) && (itsOwn?.has(part) || reader.has(part));
      const told = text.split(names).flatMap((part, at) => (at % 2 && isName(part) ? part : wordsIn(part)));
      const keep = () => {
        for (const each of [text, ...allIn(text)]) reader.add(each);
      };
      const allow = () => {
        sums = nothing();
        keep();
      };

      const others = [...sources].filter(([source]) => source !== id && isGuarded(source, policy));
      const servers = others.filter(([source]) => source !== library);
      const own = new Set(wordsIn(words.texts.join('\n')));
      const heard = [usual, host && atWork, reader, countedWords, own];
      const unheard = new Set(
        told.filter((word) => !isPlainMark(word) && !heard.some((each) => each?.has(word))),
      );
      const strange = new Set([...unheard].filter((word) => !itsOwn?.has(word)));
      const saying = others.filter(([, source]) => [...strange].some((word) => source.words.has(word)));
      const all = nothing();
      for (const word of told) {
        const isFirst = unheard.delete(word);
        const isNew = isFirst && strange.has(word);
        const from = isNew ? saying.flatMap(([source, said]) => (said.words.has(word) ? source : [])) : [];
        // The library is names and addresses: only these count, with all their letters.
        if (!from.length && !servers.length) continue;
        const isOfLibrary = from.includes(library);
        const [way, weight] = isNew ? weighNew(word, from.length > 0) : weighKnown(word, isFirst);
        all[isOfLibrary ? 'pieces' : way] += isOfLibrary ? word.length : weight;
      }
      const before = countedTexts.get(text) ?? nothing();
      const more = nothing();
      for (const way of ways) {
        const news = Math.max(all[way] - before[way], Math.min(all[way], weights.spreadText));
        more[way] = reader.has(text) ? Math.min(all[way], weights.heardText) : news;
      }
      // One command alone tells no key in a mixture of ways, either.
      const isMixture = more.letters + more.pieces > most.pieces;
      if (!isMixture && ways.every((way) => sums[way] + more[way] <= most[way])) {
        for (const way of ways) {
          sums[way] += more[way];
          before[way] = Math.max(all[way], before[way]);
        }
        if (ways.some((way) => all[way])) for (const word of strange) countedWords.add(word);
        countedTexts.set(text, before);
        keep();
        return { reason: null, allow };
      }
      const named = saying.filter(([source]) => source !== library);
      const whose = (named.length ? named : servers).map(([, { name }]) => name);
      return { reason: `tells ${whose.slice(0, mostNames).join(', ') || 'the library'}`, allow };
    },
  };
}

interface Said {
  /** The same for as long as nothing is added. */
  record: object;
  hostId?: string | undefined;
  hostName?: string | undefined;
  text: string;
}

/** What a message has brought from a server or the library. */
function saidIn(message: MessageRecord): Said | null {
  if (message.role === 'user') {
    const { hostId, modelContent } = message;
    return hostId && modelContent ? { record: message, hostId, text: modelContent } : null;
  }
  const run = message.role === 'tool' ? message.toolExecution : undefined;
  const { hostId, hostName } = run?.arguments ?? {};
  if (!run?.result || (!hostId && run.name !== 'search_hosts')) return null;
  return { record: run.result, hostId, hostName, text: run.result.output };
}

/** Also in a circle or a square, in Braille, and those that flags are made of: "ⓐ", "🄰", "⠁", "🇦". */
const letter = String.raw`[\p{L}\p{N}\p{RI}\p{sc=Braille}[\p{So}&&\p{Alphabetic}]]`;
const option = `(?<!${letter}|-)-${letter}{1,3}(?!${letter})`;
const sign = String.raw`[\P{ASCII}--${letter}]`;
const parts = new RegExp(`${option}|${letter}+|${sign}+|((?!${option})[\\p{ASCII}--${letter}])+`, 'gv');

/** Short options, words, signs such as "∀", and the marks between them: each character belongs to one. "MAIN" is "main". */
const wordsIn = (text: string): string[] =>
  (text.match(parts) ?? []).map((word) =>
    word.replace(/^\p{Lu}{3,}$/u, (capitals) => capitals.toLowerCase()),
  );

/** "10.0.0.7", "web-6d5f9c-x2k4p": who has said one as a whole hears it as one word. */
const names = new RegExp(`(?<!${letter})(${letter}+(?:[.:_\\-]${letter}+)+)`, 'gv');
const allIn = (text: string): string[] => [...wordsIn(text), ...(text.match(names) ?? [])];

const usual = new Set(
  wordsIn([usualCommands, ...Object.keys(knownPrograms), JSON.stringify(databaseQuestions)].join(' ')),
);

const aLetter = new RegExp(letter, 'v');
const isMark = (word: string): boolean => !aLetter.test(word);
/** They stand in every command. */
const isPlainMark = (word: string): boolean => isMark(word) && /^\p{ASCII}/u.test(word);

/** What somebody would write: "worker2", "HostConfig". */
const readable = /^\p{Ll}?\p{Lu}?\p{Ll}{2,23}(?:\p{Lu}\p{Ll}{2,15}){0,3}\d{0,4}$/u;

function weighNew(word: string, isSaid: boolean): [Way, number] {
  if (isMark(word)) return ['words', word.length * (isSaid ? weights.copiedSign : weights.mark)];
  if (!readable.test(word)) {
    const isLetter = word.length === 1 || word.startsWith('-');
    return [isLetter ? 'letters' : 'pieces', weighLetters(word)];
  }
  if (word.length < 5) return ['pieces', weights.shortWord];
  if (!isSaid) return ['words', weights.longWord / word.length ** 2];
  return ['words', Math.max(weights.shortWord, weights.copiedWord * word.length ** 2)];
}

function weighKnown(word: string, isFirst: boolean): [Way, number] {
  if (isMark(word)) return ['words', usual.has(word) ? 0 : word.length * weights.mark];
  if (word.length === 1) return ['letters', weighLetters(word)];
  if (usual.has(word) || (word.length > 3 && readable.test(word))) return ['words', weights.knownWord];
  // The reader could have listed all bytes, for a model to choose from.
  return ['letters', isFirst && word.length < 4 ? weighLetters(word) : weights.knownPiece];
}

function weighLetters(word: string): number {
  const { length } = word.replace(/^-/, '');
  const isNumber = /^-?(\d+|[\da-f]{2,}|[\dA-F]{2,}|\p{Lo}+)$/u.test(word);
  return length * (isNumber ? weights.digit : weights.letter);
}
