import type { ServerResponse } from 'node:http';
import { ownerOfFrames } from '#contract/host-addresses.ts';
import { commonHeaders } from './common-headers.ts';
import { digestSource } from './message-page.ts';

/** Draws a picture for whoever gives it a port. Else it shows what it gets, and has loaded when its pictures are unpacked. */
const script = `onmessage = async ({ source, data, ports: [port] }) => {
  if (source !== parent) return;
  if (port) return port.postMessage(await draw(data).catch(() => null));
  document.write(data);
  await Promise.allSettled(Array.from(document.images, (image) => image.decode()));
  document.close();
};
async function draw({ picture, size }) {
  const image = new Image();
  await new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = reject;
    image.src = picture;
  });
  const { naturalWidth: width, naturalHeight: height } = image;
  const pixels = width * height;
  // Each takes four bytes.
  if (!pixels || pixels > 8e6) return null;
  const scale = size / Math.max(width, height);
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = size;
  // Without the graphics card, which draws for all pages.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  const [x, y] = [width, height].map((length) => (size - length * scale) / 2);
  context.drawImage(image, x, y, width * scale, height * scale);
  return context.getImageData(0, 0, size, size);
}`;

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
