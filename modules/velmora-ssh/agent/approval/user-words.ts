import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import { mentionLink, readMentionName } from '#contract/ssh/mention-link.ts';

/** What the user has written. Only that counts as a wish; texts of models, servers and pages don't. */
export interface UserWords {
  /** For the reviewer, the newest last. */
  texts: string[];
  /**
   * Whether the user wrote this address. Each letter counts: what differs could carry something away. So does a choice among
   * many addresses of one site, as a pasted log holds, and how often any has its turn.
   */
  admitAddress(address: string): boolean;
  /** Whether the user mentioned this host, or one of the groups it is in. */
  mention(host: Pick<AIGlobalHost, 'id' | 'name' | 'address' | 'groupIds'>): boolean;
}

const mostOfSite = 24;
/** What all requests of a turn may tell, by what they ask for and by which addresses they go to. */
const mostBits = 40;

/** Names of hosts come from elsewhere, too. Cut down to this, one can hardly talk to a reviewer. */
export const plainName = (name: string): string => name.replace(/[^\p{L}\p{N}._@:-]+/gu, '_').slice(0, 60);

export function readUserWords(texts: string[]): UserWords {
  const mentioned = new Set(
    texts.flatMap((text) => [...text.matchAll(mentionLink)].map(([, , link = '']) => idOf(link))),
  );
  // The name in a mention comes from the library or from a bastion, not from the user.
  const words = texts.map((text) => text.replace(mentionLink, ' ')).join('\n');
  let addresses: Set<string> | null = null;
  let toldBits = 0;

  const spell = (text: string) => {
    if (text.length < 2) return false;
    const escaped = text.replace(/[$()*+./?[\\\]^{|}-]/g, '\\$&');
    return new RegExp(`(?<![\\w./~-])${escaped}(?![\\w/-]|\\.\\w)`, 'i').test(words);
  };
  return {
    texts: texts.map((text) =>
      text.replace(mentionLink, (_, host: string) => `@${plainName(readMentionName(host))}`),
    ),
    admitAddress(address) {
      addresses ??= new Set(addressesIn(words));
      const asked = normalAddress(address);
      if (!addresses.has(asked)) return false;
      // Many spellings stand for the same, and are sent as they are: "0012.0.0.1", "/any/%2e%2e/page".
      const spelling = address.replace(/^https?:\/\/|:(80|443)(?=\/|$)/g, '');
      if (!parseAddress(address)?.href.includes(spelling) && !words.includes(spelling)) return false;
      const site = siteOf(asked);
      const choice = [...addresses].filter((each) => siteOf(each) === site).length;
      toldBits += 3 + Math.log2(choice);
      return toldBits <= mostBits && choice <= mostOfSite;
    },
    mention: ({ id, name, address, groupIds }) =>
      mentioned.has(`host ${id}`) ||
      groupIds.some((group) => mentioned.has(`group ${group}`)) ||
      spell(name) ||
      spell(address),
  };
}

function idOf(link: string): string {
  const url = URL.parse(link);
  return `${url?.pathname.slice(1)} ${url?.searchParams.get('id')?.trim()}`;
}

/** With or without "https://" in front, as people write them. */
function addressesIn(text: string): string[] {
  const written =
    text.match(/(?:https?:\/\/)?[\w-]+(?:\.[\w-]+)*(?::\d+)?(?:[/?#][^\s<>"'，。；）]*)?/gi) ?? [];
  // "99.9" would stand for an address, too.
  const named = written.filter((address) => !/^\d+(\.\d+){0,2}(?![\w.-])/.test(address));
  return named.flatMap((address) => {
    const whole = address.replace(/(?<![.,;:!?)\]])[.,;:!?)\]]+$/, '');
    const found = [normalAddress(address), normalAddress(whole)];
    // "Ping it" may follow the address of a page, and who owns "example.com" hears of "blog.example.com", too.
    const hosts = found.map((each) => each.replace(/[:/?].*/, ''));
    const mails = hosts.map((each) => each.replace(/^(?=.*\.[a-z])/, 'mail.'));
    return [...found, ...hosts, ...mails, ...hosts.map((each) => each.replace(/^[^.]+\.(?=.*\.[a-z])/, ''))];
  });
}

/**
 * Who owns "example.com" hears of "a.example.com", too, and who tries to log in everywhere owns many of the numbers in a
 * log.
 */
function siteOf(address: string): string {
  const host = address.replace(/[:/?].*/s, '');
  return /^[\d.]+$/.test(host) ? 'numbers' : host.split('.').slice(-2).join('.');
}

const parseAddress = (address: string): URL | null =>
  URL.parse(/^https?:\/\//i.test(address) ? address : `https://${address}`);

function normalAddress(address: string): string {
  const url = parseAddress(address);
  if (!url) return '';
  // Nobody who writes "example.com" means one of the ways there.
  return `${url.host.replace(/^www\.|:(80|443)$/g, '')}${url.pathname.replace(/\/$/, '')}${url.search}`;
}
