import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import type { AgentHost, AgentHosts } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { databaseQuestions } from './database-questions.ts';
import { knownPrograms } from './known-programs.ts';
import type { UserWords } from './user-words.ts';
import { usualCommands } from './usual-commands.ts';

/** Sees to it that no server hears from the assistant what another one has said. */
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
 * What may be told unasked in one chat, in letters that neither the reader nor the user has said: the shortest private key
 * has 43. All readers count together, as many may belong to one.
 */
const mostLetters = 40;
const mostNames = 5;
/** In letters. Longer ones are no words. */
const longestWord = 12;

/** In place of a host's id */
const library = 'library';
const internet = 'internet';

export function createHearsay({ messages }: AIConversation, hosts: AgentHosts): Hearsay {
  const read = new WeakSet<object>();
  /** Who has said what, by the ids of hosts. */
  const sources = new Map<string, { name: string; words: Set<string> }>();
  /** The words and whole texts that each one has heard. */
  const readers = new Map<string, Set<string>>();
  let letters = 0;
  /** What has counted once tells hardly anything more, whoever hears it. */
  const countedWords = new Set<string>();
  const countedTexts = new Map<string, number>();

  /** The record tells of all that the model may know, also by a summary or from an earlier chat. */
  function readOn(): void {
    for (const message of messages) {
      const found = saidIn(message);
      if (!found || read.has(found.record)) continue;
      read.add(found.record);
      const { hostId: id = library, hostName: name = nameOf(id) } = found;
      const source = sources.get(id) ?? { name, words: new Set() };
      sources.set(id, source);
      for (const word of wordsIn(found.text)) source.words.add(word);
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
      const reader = readers.get(id) ?? new Set(wordsIn(`${host?.name} ${host?.machine}`));
      readers.set(id, reader);
      const told = wordsIn(text);
      const keep = () => {
        for (const each of [text, ...told]) reader.add(each);
      };
      const allow = () => {
        letters = 0;
        keep();
      };

      const others = [...sources].filter(([source]) => source !== id && isGuarded(source, policy));
      const servers = others.filter(([source]) => source !== library);
      const own = new Set(wordsIn(words.texts.join('\n')));
      const known = [usual, reader, countedWords, sources.get(id)?.words, own];
      const isKnown = (word: string) => isMark(word) || known.some((each) => each?.has(word));
      const strange = new Set(told.filter((word) => !isKnown(word)));
      const saying = others.filter(([, source]) => [...strange].some((word) => source.words.has(word)));
      const all = told.reduce((sum, word) => {
        const isSaid = strange.has(word) && saying.some(([, source]) => source.words.has(word));
        // The library is names and addresses: only these count.
        if (!isSaid && !servers.length) return sum;
        return sum + (isSaid ? word.length : strange.has(word) ? weighStrange(word) : weighKnown(word));
      }, 0);
      const before = countedTexts.get(text) ?? 0;
      const more = reader.has(text) ? Math.min(all, 1) : Math.max(all - before, Math.min(all, 1 / 4));
      if (letters + more <= mostLetters) {
        letters += more;
        if (all) for (const word of strange) countedWords.add(word);
        countedTexts.set(text, Math.max(all, before));
        keep();
        return { reason: null, allow };
      }
      const named = saying.filter(([source]) => source !== library);
      const names = (named.length ? named : servers).map(([, { name }]) => name);
      return { reason: `tells ${names.slice(0, mostNames).join(', ') || 'the library'}`, allow };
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

/** Words, and the marks between them: each character belongs to one. */
const wordsIn = (text: string): string[] =>
  text.match(/-{0,2}[\p{L}\p{N}]+|((?!-{1,2}[\p{L}\p{N}])[^\p{L}\p{N}])+/gu) ?? [];

const usual = new Set(
  wordsIn([usualCommands, ...Object.keys(knownPrograms), JSON.stringify(databaseQuestions)].join(' ')),
);

const isMark = (word: string): boolean => !/[\p{L}\p{N}]/u.test(word);

/** By choosing among known words one can tell anything, too, and a server could say all short ones itself. */
function weighKnown(word: string): number {
  if (isMark(word)) return usual.has(word) ? 0 : word.length / 16;
  if (word.length === 1) return 1;
  return usual.has(word) ? 1 / 16 : word.length > 3 ? 1 / 8 : 1 / 4;
}

/** A word that somebody would write tells little where no other server has said it, a key or a code nearly all its letters. */
function weighStrange(word: string): number {
  const pieces = word.replace(/^-+/, '').match(/\p{Lu}?\p{Ll}+|\p{Lu}+|[^\p{Lu}\p{Ll}]+/gu) ?? [];
  return pieces.reduce((sum, piece) => {
    const { length } = piece;
    const isWord = /\p{Ll}{3}/u.test(piece);
    return sum + (isWord ? Math.max(1, length - longestWord) : Math.min(length, 1 + length / 2));
  }, 0);
}
