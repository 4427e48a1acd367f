import type { ServerResponse } from 'node:http';
import { ownerOfFrames } from '#contract/host-addresses.ts';
import { commonHeaders } from './common-headers.ts';
import { digestSource } from './message-page.ts';

/** It has loaded when its pictures are unpacked. */
const script = `onmessage = async ({ source, data }) => {
  if (source !== parent) return;
  document.write(data);
  await Promise.allSettled(Array.from(document.images, (image) => image.decode()));
  document.close();
};`;

/** Shows what the app's page hands to it. Nothing in there has an origin, storage or a network, and only the text editor runs. */
export function sendFramePage(host: string, editor: Buffer | undefined, response: ServerResponse): void {
  const [editorScript = ''] = /'sha256-[^']+'/.exec(editor?.toString('latin1', 0, 1000) ?? '') ?? [];
  response.writeHead(200, {
    ...commonHeaders,
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': [
      'sandbox allow-scripts',
      "default-src 'none'",
      `script-src ${digestSource(script)} ${editorScript}`,
      "style-src 'unsafe-inline'",
      'img-src data:',
      // Others could keep the process busy that all of these frames share.
      `frame-ancestors http://${ownerOfFrames(host)}`,
    ].join('; '),
    'cache-control': 'no-store',
  });
  response.end(`<!doctype html><script>${script}</script>`);
}
