/*
 * Reads the pack handed over as worker data and posts back each object's name, type and length,
 * with all contents joined in the same order.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { readPack } from './git-pack.ts';
import { room, type Unpacked } from './unpack-beside.ts';

const found = [...readPack(Buffer.from(workerData), room)];
const content = new Uint8Array(found.reduce((sum, [, object]) => sum + object.content.length, 0));
let at = 0;
const objects = found.map(
  ([
    name,
    {
      type,
      content: { length },
      content: own,
    },
  ]) => {
    content.set(own, at);
    at += length;
    return { name, type, length };
  },
);
// Listed for transfer, the buffer moves without a copy.
parentPort?.postMessage({ objects, content } satisfies Unpacked, [content.buffer]);
