import { createHash } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { pageKeyName } from '#contract/host-addresses.ts';
import { commonHeaders } from './common-headers.ts';

export interface Message {
  title: string;
  /** HTML. */
  text: string;
}

const keepKey = `localStorage.setItem('${pageKeyName}', document.documentElement.dataset.key);
location.replace('/');`;

const policy = [
  "default-src 'none'",
  "style-src 'unsafe-inline'",
  `script-src 'sha256-${createHash('sha256').update(keepKey).digest('base64')}'`,
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ');

export function sendMessage(response: ServerResponse, status: number, message: Message): void {
  send(response, status, message, '', '');
}

/** Lets the browser in: its page keeps the key and goes on to the app. */
export function sendPageKey(response: ServerResponse, key: string): void {
  const message = {
    title: 'Opening Velmora …',
    text: 'If nothing happens, allow this page to run scripts and to store data, then start Velmora again.',
  };
  send(response, 200, message, ` data-key="${key}"`, `<script>${keepKey}</script>`);
}

function send(
  response: ServerResponse,
  status: number,
  { title, text }: Message,
  attributes: string,
  script: string,
): void {
  response.writeHead(status, {
    ...commonHeaders,
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': policy,
    'cache-control': 'no-store',
  });
  response.end(`<!doctype html>
<html lang="en"${attributes}>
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
${script}
</html>
`);
}
