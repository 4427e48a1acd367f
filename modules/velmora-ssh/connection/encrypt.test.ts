import { type AddressInfo, connect, createServer } from 'node:net';
import { expect, test } from 'vitest';
import { readInTurns } from './encrypt.ts';

test('others have their turn while slow work on what has arrived goes on', async () => {
  const server = createServer((client) => client.end(Buffer.alloc(1_000_000, 'a'))).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  let [last, longest, size] = [performance.now(), 0, 0];
  const others = setInterval(() => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  });
  const stream = readInTurns(connect((server.address() as AddressInfo).port, '127.0.0.1'));
  await new Promise((resolve) => {
    stream.on('end', resolve).on('data', (bytes: Buffer) => {
      size += bytes.length;
      for (const end = performance.now() + 2; performance.now() < end; );
    });
  });
  clearInterval(others);
  server.close();
  expect(size).toBe(1_000_000);
  // All of it takes a quarter of a second.
  expect(longest).toBeLessThan(100);
});
