import { webAddress } from '#contract/web-address.ts';

const link = new RegExp(`(${webAddress.source})`, webAddress.flags);

/** A text in order, with its web addresses apart. */
export const splitLinks = (text: string): { text: string; isLink: boolean }[] =>
  text
    .split(link)
    .map((part, index) => ({ text: part, isLink: index % 2 === 1 }))
    .filter((part) => part.text);
