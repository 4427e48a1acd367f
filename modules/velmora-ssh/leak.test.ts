import { readFileSync } from 'node:fs';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, type HostConfig } from '#lab/lab-engine.ts';

test.skipIf(!labWorksHere)('connects leave nothing behind', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage: () => void = runInNewContext('gc');
  const lab = await openLab();
  const port = await lab.start('sshd');
  const { engine, open, events } = createLabEngine();
  const login: Partial<HostConfig> = {
    authMethod: 'privateKey',
    password: null,
    privateKey: readFileSync(`${lab.folder}/keys/ed25519`, 'utf8'),
    sshKeepAlive: true,
  };
  const connectMany = async () => {
    for (let done = 0; done < 100; done += 20) {
      const ids = await Promise.all(Array.from({ length: 20 }, () => open(port, login)));
      await Promise.all(ids.map((id) => engine.disconnect(id)));
      events.length = 0;
    }
    await vi.waitFor(() => expect(process.getActiveResourcesInfo()).not.toContain('TCPSocketWrap'));
    collectGarbage();
    return { resources: process.getActiveResourcesInfo().length, memory: process.memoryUsage().heapUsed };
  };

  const [before, between, after] = [await connectMany(), await connectMany(), await connectMany()];
  await lab.close();
  expect(after.resources).toBeLessThanOrEqual(before.resources);
  // What is made once may come in either round. A leak grows in both.
  const growth = Math.min(between.memory - before.memory, after.memory - between.memory);
  expect(growth / 100).toBeLessThan(10_000);
});
