import { createHmac, randomBytes } from 'node:crypto';
import type { Duplex } from 'node:stream';
import type { WebSocket } from 'ws';
import { type HostProof, type PageMark, type PageProof, proofText } from '#contract/login-proof.ts';
import { sameText } from './same-text.ts';

const patience = 10_000;
/** In bytes: a proof and a greeting are much smaller. */
const sizeLimit = 16_384;

interface PageMeeting {
  key: Buffer;
  /** As the page has it: maybe of an earlier run. */
  mark: Pick<PageMark, 'run' | 'secret'>;
  pageNonce: string;
  /** Ours. */
  run: string;
}

/**
 * Proves to a page that this is its host, and lets it go on to `accept` once it has proved itself in turn. A page that
 * knows another key sees so by our proof, and leaves.
 */
export function meetPage(
  socket: WebSocket,
  connection: Duplex,
  { key, mark, pageNonce, run }: PageMeeting,
  accept: () => void,
): void {
  const hostNonce = `${run}.${randomBytes(24).toString('base64')}`;
  const signatureOf = (side: 'host' | 'page') =>
    createHmac('sha256', key)
      .update(proofText(side, pageNonce, hostNonce, mark))
      .digest('hex');

  let size = 0;
  const count = (bytes: Buffer) => {
    size += bytes.length;
    if (size > sizeLimit) socket.terminate();
  };
  connection.on('data', count);
  const timer = setTimeout(() => socket.terminate(), patience);
  socket.on('error', () => {});
  socket.once('close', () => clearTimeout(timer));
  socket.once('message', (data) => {
    clearTimeout(timer);
    connection.off('data', count);
    // At once: the page's greeting may have come along.
    if (sameText(readSignature(String(data)), signatureOf('page'))) accept();
    else socket.terminate();
  });
  const proof: HostProof = { nonce: hostNonce, signature: signatureOf('host') };
  socket.send(JSON.stringify(proof));
}

function readSignature(text: string): string {
  try {
    return String((JSON.parse(text) as PageProof).signature);
  } catch {
    return '';
  }
}
