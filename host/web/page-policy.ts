import type { IncomingMessage } from 'node:http';
import { siteOfFrames, siteOfPictures } from '#contract/host-addresses.ts';

/** Headers of the app's page. It runs nothing but its own scripts; xterm.js writes styles into it. */
export function pagePolicy(request: Pick<IncomingMessage, 'headers'>, scriptSources: string[]) {
  const { host = '' } = request.headers;
  return {
    'content-security-policy': [
      "default-src 'none'",
      `script-src 'self' ${scriptSources.join(' ')}`,
      "style-src 'self' 'unsafe-inline'",
      "img-src 'self' data: blob:",
      "font-src 'self' data: blob:",
      "media-src 'self' blob:",
      // Some browsers don't count a WebSocket to the same address as "self".
      `connect-src 'self' ws://${host}`,
      "worker-src 'self' blob:",
      `frame-src http://${siteOfFrames(host)} http://${siteOfPictures(host)}`,
      "manifest-src 'self'",
      "base-uri 'none'",
      "form-action 'none'",
      "frame-ancestors 'none'",
    ].join('; '),
    'cross-origin-opener-policy': openerPolicy(request),
  };
}

/**
 * No page that shares a window with ours keeps a hand on it, but ours sees when a sign-in window is closed. Chromium shuts out
 * foreign pages of our own address, too; elsewhere `partingPolicy` does.
 */
export const openerPolicy = (request: Pick<IncomingMessage, 'headers'>): string =>
  isChromium(request) ? 'noopener-allow-popups' : 'same-origin-allow-popups';

/** Of a redirect ahead of the page: nobody shares both policies. */
export const partingPolicy = { 'cross-origin-opener-policy': 'same-origin' };

/** Only Chromium sends that header. */
export const isChromium = ({ headers }: Pick<IncomingMessage, 'headers'>): boolean =>
  headers['sec-ch-ua'] !== undefined;

export const isFirefox = ({ headers }: Pick<IncomingMessage, 'headers'>): boolean =>
  headers['user-agent']?.includes('Firefox/') ?? false;
