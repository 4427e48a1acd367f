import { mentionLink, readMentionName } from '#contract/ssh/mention-link.ts';

/** What the user has written himself. Only that counts as his wish; texts of models, servers and pages don't. */
export interface UserWords {
  /** For the reviewer, the newest last. */
  texts: string[];
  /** Whether he wrote this name, or that of the file at this path. */
  name(target: string): boolean;
  /** Whether he wrote just this, whole. */
  spell(text: string): boolean;
  holdAddress(address: string): boolean;
  /** Whether he mentioned this host, or one of the groups it is in. */
  mention(host: MentionedHost): boolean;
}

export interface MentionedHost {
  id: string;
  name: string;
  address?: string;
  groupIds?: string[];
}

/** Names of hosts come from elsewhere, too. Cut down to this, one can hardly talk to a reviewer. */
export const plainName = (name: string): string => name.replace(/[^\p{L}\p{N}._@:-]+/gu, '_').slice(0, 60);

export function readUserWords(texts: string[]): UserWords {
  const mentioned = new Set(
    texts.flatMap((text) => [...text.matchAll(mentionLink)].map(([, , link = '']) => idOf(link))),
  );
  // The name in a mention comes from the library or from a bastion, not from the user.
  const words = texts.map((text) => text.replace(mentionLink, ' ')).join('\n');
  let addresses: Set<string> | null = null;

  const spell = (text: string) => {
    if (text.length < 2) return false;
    const escaped = text.replace(/[$()*+./?[\\\]^{|}-]/g, '\\$&');
    return new RegExp(`(?<![\\w./~-])${escaped}(?![\\w/-]|\\.\\w)`, 'i').test(words);
  };
  const name = (target: string) => spell(target.replace(/\.service$/, ''));
  return {
    spell,
    texts: texts.map((text) =>
      text.replace(mentionLink, (_, host: string) => `@${plainName(readMentionName(host))}`),
    ),
    name(target) {
      const file = /^[~/].*\/([^/]+\.\w{2,})$/.exec(target)?.[1];
      return name(target) || (file !== undefined && name(file));
    },
    holdAddress(address) {
      addresses ??= new Set(addressesIn(words));
      return addresses.has(normalAddress(address));
    },
    mention: ({ id, name: hostName, address, groupIds = [] }) =>
      mentioned.has(`host ${id}`) ||
      groupIds.some((group) => mentioned.has(`group ${group}`)) ||
      name(hostName) ||
      (address !== undefined && name(address)),
  };
}

function idOf(link: string): string {
  const url = URL.parse(link);
  return `${url?.pathname.slice(1)} ${url?.searchParams.get('id')?.trim()}`;
}

/** With or without "https://" in front, as people write them. */
function addressesIn(text: string): string[] {
  const found =
    text.match(/(?:https?:\/\/)?[\w-]+(?:\.[\w-]+)*(?::\d+)?(?:[/?#][^\s<>"'，。；）]*)?/gi) ?? [];
  return found.flatMap((address) => {
    const whole = address.replace(/[.,;:!?)\]]+$/, '');
    return [normalAddress(address), normalAddress(whole)];
  });
}

function normalAddress(address: string): string {
  const url = URL.parse(/^https?:\/\//i.test(address) ? address : `https://${address}`);
  if (!url) return '';
  // Nobody who writes "example.com" means one of the two ways there.
  return `${url.host.replace(/:(80|443)$/, '')}${url.pathname.replace(/\/$/, '')}${url.search}`;
}
