import type { Duplex } from 'node:stream';
import { createWebSocketStream, WebSocket } from 'ws';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { instanceAddress } from './instance-address.ts';
import { instanceHeaders } from './instance-headers.ts';
import { refusal } from './instance-request.ts';
import { openInstanceSocket } from './instance-socket.ts';

/** A stream to the instance's SSH gateway that travels through its web address. */
export async function openInstanceTunnel(access: BastionAccess, signal: AbortSignal): Promise<Duplex> {
  const url = instanceAddress(access.baseUrl, '/api/portal/ssh-tunnel');
  const headers = instanceHeaders(access);
  const socket = await openInstanceSocket(access, url, signal);
  const webSocket = new WebSocket(url, {
    headers,
    createConnection: () => socket,
    perMessageDeflate: false, // encrypted data doesn't shrink
    maxPayload: 1024 * 1024,
    // One at a time: an instance may send any number of empty ones, and all sessions have their turns between them.
    allowSynchronousEvents: false,
  });
  // Made at once: the gateway's greeting may arrive together with the consent.
  const stream = createWebSocketStream(webSocket);
  // The other side's end alone leaves the stream half open, and nobody would hear of it.
  stream.on('error', () => {}).on('end', () => stream.destroy());

  const { promise, resolve, reject } = Promise.withResolvers<void>();
  webSocket
    .on('open', resolve)
    .on('error', reject)
    .on('unexpected-response', (_, response) => reject(refusal(response, url)));
  try {
    await unlessAborted(signal, promise);
    return stream;
  } catch (error) {
    stream.destroy();
    socket.destroy();
    throw error;
  }
}
