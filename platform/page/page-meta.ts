import { markName, type PageMark } from '#contract/login-proof.ts';

/** What the host has written into this page; empty when it hasn't. */
export const readPageMeta = (name: string): string =>
  document.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)?.content ?? '';

export function readPageMark(): PageMark {
  const [run = '', browser = '', secret = '', build = ''] = readPageMeta(markName).split('.');
  return { run, browser, secret, build };
}
