import { escapeMentionName, mentionLink, readMentionName } from '#contract/ssh/mention-link.ts';
import { type AIMention, mentionKey } from '#hosts/assistant-hosts/ai-mention.ts';

const addressStart = 'velmora://mention/';

function buildAIMentionUri({ type, source, id, profileId }: AIMention): string {
  const query = new URLSearchParams({ source, id, ...(profileId && { profileId }) });
  return `${addressStart}${type}?${query}`;
}

export const buildAIMentionMarkup = (mention: AIMention): string =>
  `[${escapeMentionName(mention.name)}](${buildAIMentionUri(mention)})`;

/** As the user wrote it: "@" and the name. */
export const aiMentionMarkupToPlainText = (text: string): string =>
  text.replace(mentionLink, (_, name: string) => `@${readMentionName(name)}`);

/** Whether a text still shows the address of a mention, which is nothing to read. */
export const showsMentionAddress = (text: string): boolean => text.includes(addressStart);

/** Each one once, in the order of the text. */
export function parseAIMentionMarkup(text: string): AIMention[] {
  const mentions = [...text.matchAll(mentionLink)].flatMap(([, written = '', address = '', type]) => {
    const query = URL.parse(address)?.searchParams;
    const source = query?.get('source');
    const id = query?.get('id')?.trim();
    const name = readMentionName(written).trim();
    const profileId = query?.get('profileId')?.trim();
    if ((source !== 'local' && source !== 'zorvane') || !id || !name) return [];
    return { type: type as AIMention['type'], source, id, name, ...(profileId && { profileId }) } as const;
  });
  return distinct(mentions);
}

/**
 * Writes the chosen mentions into the text in place of their "@name". Those that the text doesn't name stand at its
 * end.
 */
export function aiMentionPlainTextToMarkup(text: string, chosen: readonly AIMention[]): string {
  const mentions = distinct(chosen);
  const waiting = Map.groupBy(mentions, ({ name }) => name);
  const names = [...waiting.keys()].filter(Boolean).sort((a, b) => b.length - a.length);
  const linked = names.length
    ? text.replace(tokensOf(names), (token, name: string) => {
        const next = waiting.get(name)?.shift();
        return next ? buildAIMentionMarkup(next) : token;
      })
    : text;
  const rest = [...waiting.values()].flat().map(buildAIMentionMarkup).join(' ');
  return rest && linked && !/\s$/.test(linked) ? `${linked} ${rest}` : linked + rest;
}

/** Finds "@" and one of the names where both stand for themselves, not in an address or a longer word. */
export const tokensOf = (names: readonly string[]): RegExp =>
  new RegExp(`(?<!\\S)@(${names.map(literally).join('|')})(?!\\S)`, 'gu');

const literally = (name: string): string => name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

const distinct = (mentions: readonly AIMention[]): AIMention[] => {
  const keys = mentions.map(mentionKey);
  return mentions.filter((_, index) => keys.indexOf(keys[index] ?? '') === index);
};
