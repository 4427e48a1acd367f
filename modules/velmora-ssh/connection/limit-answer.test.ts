/*
 * Checks that `limitAnswer` gives up an upload once the answer has been read, though the server
 * stops reading.
 */
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { expect, test } from 'vitest';
import { limitAnswer } from './limit-answer.ts';

test('a server that has answered, and never takes the rest of the request, is left', async () => {
  const server = createServer((client) => {
    client
      .on('error', () => {})
      .once('data', () => {
        client.pause().write('HTTP/1.1 200 OK\r\nconnection: close\r\ncontent-length: 2\r\n\r\n{}');
      });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const upload = request({ host: '127.0.0.1', port, method: 'PUT' });
  limitAnswer(upload);
  // Far more than socket buffers usually hold, so the request is still unfinished when the answer
  // comes.
  upload.end(Buffer.alloc(20_000_000));
  const [response] = (await once(upload, 'response')) as [IncomingMessage];
  const { socket } = response;
  // The listener in `limitAnswer` was added earlier, so it has destroyed the request before this
  // wait ends.
  await once(response.resume(), 'close');
  expect(socket.destroyed).toBe(true);
  server.close();
});
