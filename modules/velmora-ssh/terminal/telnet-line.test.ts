import { Duplex } from 'node:stream';
import { expect, test } from 'vitest';
import { createTelnetLine } from './telnet-line.ts';

test('ten thousand wishes of a server in one piece get one piece of answers', async () => {
  const written: Buffer[] = [];
  const stream = new Duplex({
    read() {},
    write(bytes: Buffer, _encoding, done) {
      written.push(bytes);
      done();
    },
  });
  const line = createTelnetLine(stream, { cols: 80, rows: 24 });
  const text = new Promise<string>((resolve) => line.read((bytes) => resolve(bytes.toString())));
  const [wish, refusal] = [Buffer.of(255, 253, 99), Buffer.of(255, 252, 99)];
  stream.push(Buffer.concat([Buffer.alloc(30_000, wish), Buffer.from('login: ')]));
  expect(await text).toBe('login: ');
  expect(written).toEqual([Buffer.alloc(30_000, refusal)]);
});
