/*
 * Sends a small page that needs no other file and in which one inline script may run. The policy
 * blocks whatever it doesn't name, and it names the script by the digest of its text.
 */
import { createHash } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { commonHeaders } from './common-headers.ts';

export interface BarePage {
  language?: string;
  /**
   * Shown as the heading; the title of the browser's tab is fixed.
   */
  title?: string;
  /** HTML. */
  text?: string;
  script: string;
}

export function sendBarePage(response: ServerResponse, status: number, page: BarePage): void {
  const { language = 'en', title = '', text = '', script } = page;
  response.writeHead(status, {
    ...commonHeaders,
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': [
      "default-src 'none'",
      "style-src 'unsafe-inline'",
      `script-src ${digestSource(script)}`,
      "base-uri 'none'",
      "form-action 'none'",
      "frame-ancestors 'none'",
    ].join('; '),
    'cache-control': 'no-store',
  });
  // The script has to stand between its tags exactly as it was digested: one added space or line
  // break, and the browser would refuse to run it.
  response.end(`<!doctype html>
<html lang="${language}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Velmora</title>
<style>
:root { color-scheme: light dark; font: 17px/1.5 system-ui, sans-serif }
body { max-width: 26em; margin: 20vh auto; padding: 0 1.5em }
h1 { font-size: 1.4em }
</style>
<h1>${title}</h1>
<p>${text}</p>
<script>${script}</script>
</html>
`);
}

/** Lets a policy allow one inline script. */
export const digestSource = (script: string): string =>
  `'sha256-${createHash('sha256').update(script).digest('base64')}'`;
