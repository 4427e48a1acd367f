import { expect, test } from 'vitest';
import { workBeside } from './work-beside.ts';

const work = (script: string) =>
  workBeside(
    new URL(
      `data:text/javascript,import { parentPort } from 'node:worker_threads'; ${encodeURIComponent(script)}`,
    ),
    null,
    { timeMs: 300, memoryMb: 64 },
  );

test('a thread may wait for as long as the machine lets it, but not work for ever', async () => {
  const waited =
    'Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000); parentPort.postMessage("done")';
  await expect(work(waited)).resolves.toBe('done');
  await expect(work('for (;;);')).rejects.toThrow('too long');
  // Native code tells nobody how far it is.
  const native =
    'import { pbkdf2Sync } from "node:crypto"; pbkdf2Sync("", "", 1e7, 64, "sha512"); parentPort.postMessage("done")';
  await expect(work(native)).rejects.toThrow('too long');
});
