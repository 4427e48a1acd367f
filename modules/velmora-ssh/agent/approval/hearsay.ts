import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import type { ToolExecutionResult } from '#contract/ssh/agent-tools.ts';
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

/** What a reader may hear unasked in one chat, in letters that neither he nor the user has said. */
const mostLetters = 30;
/** While only the library was read, that is names and addresses, letters from elsewhere count so much less. */
const lessOfLibrary = 10;
const mostNames = 5;

/** In place of a host's id */
const library = 'library';
const internet = 'internet';

export function createHearsay({ messages }: AIConversation, hosts: AgentHosts): Hearsay {
  const read = new WeakSet<ToolExecutionResult>();
  /** Who has said what, by the ids of hosts. */
  const sources = new Map<string, { name: string; words: Set<string> }>();
  const readers = new Map<string, { letters: number; texts: Set<string>; words: Set<string> }>();

  /** The record tells of all that the model may know, also by a summary or from an earlier chat. */
  function readOn(): void {
    for (const message of messages) {
      const run = message.role === 'tool' ? message.toolExecution : undefined;
      const { hostId, hostName } = run?.arguments ?? {};
      const isSource = hostId !== undefined || run?.name === 'search_hosts';
      if (!run?.result || !isSource || read.has(run.result)) continue;
      read.add(run.result);
      const id = hostId ?? library;
      const source = sources.get(id) ?? { name: hostName ?? id, words: new Set() };
      sources.set(id, source);
      for (const word of wordsIn(run.result.output)) source.words.add(word);
    }
  }

  /** Where nobody is asked, any command can send all that it finds anywhere. */
  function isGuarded(id: string, policy: ApprovalPolicy): boolean {
    try {
      const own = id === library ? null : hosts.find({ hostId: id, sessionId: undefined }).policy;
      return (own ?? policy) !== 'auto';
    } catch {
      return true;
    }
  }

  return {
    weigh(host, text, { policy, words }) {
      readOn();
      const id = host?.id ?? internet;
      const ownNames = new Set(wordsIn(`${host?.name} ${host?.machine}`));
      const reader = readers.get(id) ?? { letters: 0, texts: new Set(), words: ownNames };
      readers.set(id, reader);
      const others = [...sources].filter(([source]) => source !== id && isGuarded(source, policy));
      const told = wordsIn(text);
      const keep = () => {
        reader.texts.add(text);
        for (const word of told) reader.words.add(word);
      };
      const allow = () => {
        reader.letters = 0;
        keep();
      };
      if (!others.length) return { reason: null, allow };

      const heard = [reader.words, sources.get(id)?.words, new Set(wordsIn(words.texts.join('\n')))];
      const isKnown = (word: string) => usual.has(word) || heard.some((each) => each?.has(word));
      const servers = others.filter(([source]) => source !== library);
      const listed = sources.get(library)?.words;
      const all = told.reduce((sum, word) => {
        const counts = servers.length || (!isKnown(word) && listed?.has(word));
        return sum + weighWord(word, isKnown(word)) / (counts ? 1 : lessOfLibrary);
      }, 0);
      // Said once more, a text tells hardly anything.
      const letters = reader.texts.has(text) ? Math.min(all, 1) : all;
      if (reader.letters + letters <= mostLetters) {
        reader.letters += letters;
        keep();
        return { reason: null, allow };
      }
      const saying = servers.filter(([, source]) =>
        told.some((word) => !isKnown(word) && source.words.has(word)),
      );
      const names = (saying.length ? saying : servers).map(([, { name }]) => name);
      return { reason: `tells ${names.slice(0, mostNames).join(', ') || 'the library'}`, allow };
    },
  };
}

const wordsIn = (text: string): string[] => text.match(/-{0,2}[\p{L}\p{N}]+|[^\p{L}\p{N}]{6,}/gu) ?? [];

const usual = new Set(
  wordsIn([usualCommands, ...Object.keys(knownPrograms), JSON.stringify(databaseQuestions)].join(' ')),
);

/**
 * In letters. Where it isn't known, that is about half of them for a word that somebody would write, and nearly all for a
 * key or a code. A known one counts little, but it does: by choosing among them one can tell anything, too, and a server
 * could say all short ones itself.
 */
function weighWord(word: string, isKnown: boolean): number {
  if (word.length > 1 && usual.has(word)) return 1 / 16;
  if (isKnown) return word.length > 3 ? 1 / 4 : 1;
  const pieces = word.match(/\p{Lu}?\p{Ll}+|\p{Lu}+|\p{N}+|[^\p{L}\p{N}]+/gu) ?? [word];
  return pieces.reduce((sum, { length }) => sum + Math.min(length, 1 + length / 2), 0);
}
