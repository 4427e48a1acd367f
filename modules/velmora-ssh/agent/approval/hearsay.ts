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
const mostLetters = 42;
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
      if (!sources.has(id)) introduce(findHost(id));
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
      const known = [usual, host && atWork, reader, countedWords, sources.get(id)?.words, own];
      const isKnown = (word: string) => isMark(word) || known.some((each) => each?.has(word));
      const strange = new Set(told.filter((word) => !isKnown(word)));
      const saying = others.filter(([, source]) => [...strange].some((word) => source.words.has(word)));
      const unsaid = new Set(strange);
      const all = told.reduce((sum, word) => {
        const isNew = unsaid.delete(word);
        const from = isNew ? saying.flatMap(([source, said]) => (said.words.has(word) ? source : [])) : [];
        // The library is names and addresses: only these count, with all their letters.
        if (!from.length && !servers.length) return sum;
        if (from.includes(library)) return sum + word.length;
        return sum + (isNew ? weighNew(word, from.length > 0) : weighKnown(word));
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

/** Words, and the marks between them: each character belongs to one. "--main" and "MAIN" are "main". */
const wordsIn = (text: string): string[] =>
  (text.match(/-{0,2}[\p{L}\p{N}]+|((?!-{1,2}[\p{L}\p{N}])[^\p{L}\p{N}])+/gu) ?? []).map((word) =>
    word
      .replace(/^-+(?=[\p{L}\p{N}]{2})/u, '')
      .replace(/^\p{Lu}{3,}$/u, (capitals) => capitals.toLowerCase()),
  );

const usual = new Set(
  wordsIn([usualCommands, ...Object.keys(knownPrograms), JSON.stringify(databaseQuestions)].join(' ')),
);

const isMark = (word: string): boolean => !/[\p{L}\p{N}]/u.test(word);

/** By choosing among known words one can tell anything, too, and a server could say all short ones itself. */
function weighKnown(word: string): number {
  if (isMark(word)) return usual.has(word) ? 0 : word.length / 32;
  if (word.length === 1) return weighLetters(word);
  return usual.has(word) ? 1 / 32 : 1 / 8;
}

/** What somebody would write: "worker2", "HostConfig". */
const readable = /^\p{Ll}?\p{Lu}?\p{Ll}{2,23}(?:\p{Lu}\p{Ll}{1,15}){0,3}\d{0,4}$|^\p{Lo}{2,8}$/u;

/**
 * To choose among some thousand words tells as much as two letters of a key, and hardly anything where no other server has
 * said the word, but short ones could be pieces of a key. As some pieces pass for words, the others count for them, too.
 */
function weighNew(word: string, isSaid: boolean): number {
  if (!readable.test(word)) return (weighLetters(word) * 4) / 3;
  return isSaid ? 2 : 4 / word.length ** 2;
}

/** A digit tells little more than half a letter. */
function weighLetters(word: string): number {
  const { length } = word.replace(/^-/, '');
  return /^-?\d+$/.test(word) ? (length * 5) / 8 : length;
}
