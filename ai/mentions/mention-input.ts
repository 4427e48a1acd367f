import { type AIMention, mentionKey } from '#hosts/assistant-hosts/ai-mention.ts';
import { tokensOf } from './mention-links.ts';

// The text of the composer names its mentions as "@name"; which hosts and groups these are stands in a list beside it.

interface MentionedText {
  text: string;
  mentions: AIMention[];
}

/** An "@" that the user is still writing behind. */
interface MentionQuery {
  start: number;
  words: string;
}

export function mentionQueryAt(text: string, caret: number): MentionQuery | null {
  const match = /(?<!\S)@([^\s@]*)$/.exec(text.slice(0, caret));
  return match && { start: match.index, words: match[1] ?? '' };
}

/** Where the "@" stands that was just typed or pasted, with the end of what came in. Null without one. */
export function typedMention(before: string, after: string): { caret: number } | null {
  let start = 0;
  while (start < before.length && before[start] === after[start]) start++;
  let kept = 0;
  const most = Math.min(before.length, after.length) - start;
  while (kept < most && before.at(-1 - kept) === after.at(-1 - kept)) kept++;
  const caret = after.length - kept;
  const query = caret > start ? mentionQueryAt(after, caret) : null;
  return query && query.start >= start ? { caret } : null;
}

/** Those whose names still stand in the text. */
export const namedMentions = (text: string, mentions: readonly AIMention[]): AIMention[] =>
  mentions.filter(({ name }) => isNamed(text, name));

/** Takes one away again, with its name unless another one bears the same. */
export function withoutMention({ text, mentions }: MentionedText, removed: AIMention): MentionedText {
  const rest = mentions.filter((mention) => mentionKey(mention) !== mentionKey(removed));
  const isShared = rest.some(({ name }) => name === removed.name);
  return { text: isShared ? text : withoutNames(text, [removed.name]), mentions: rest };
}

/** Puts a new choice in the place of the old one; new names take the place of the "@" at the caret. */
export function withMentions(
  { text, mentions }: MentionedText,
  chosen: readonly AIMention[],
  caret: number,
): MentionedText & { caret: number } {
  const query = mentionQueryAt(text, caret);
  const [before, after] = query ? [text.slice(0, query.start), text.slice(caret)] : [text, ''];
  const chosenNames = new Set(chosen.map(({ name }) => name));
  const dropped = mentions.filter(({ name }) => !chosenNames.has(name)).map(({ name }) => name);
  const known = new Set(mentions.map(mentionKey));
  const added = chosen.filter(
    (mention) => !known.has(mentionKey(mention)) && !isNamed(`${before} ${after}`, mention.name),
  );
  const names = [...new Set(added.map(({ name }) => `@${name} `))].join('');
  const start = withoutNames(before, dropped);
  const end = start + (names && start && !/\s$/.test(start) ? ' ' : '') + names;
  return {
    text: end + withoutNames(names ? after.replace(/^ /, '') : after, dropped),
    mentions: [...chosen],
    caret: end.length,
  };
}

const isNamed = (text: string, name: string): boolean => name !== '' && tokensOf([name]).test(text);

/** Each goes with the space behind it or, at the end of a line, with the one before it. */
function withoutNames(text: string, names: readonly string[]): string {
  if (names.length === 0) return text;
  const { source } = tokensOf(names);
  return text.replace(new RegExp(`${source} |\\s?${source}(?! )`, 'gu'), '');
}
