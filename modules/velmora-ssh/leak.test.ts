import { readFileSync } from 'node:fs';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, type HostConfig } from '#lab/lab-engine.ts';

test.skipIf(!labWorksHere)('100 connects leave nothing behind', async () => {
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
  const connectMany = async (count: number) => {
    for (let done = 0; done < count; done += 20) {
      const ids = await Promise.all(Array.from({ length: 20 }, () => open(port, login)));
      await Promise.all(ids.map((id) => engine.disconnect(id)));
      events.length = 0;
    }
    await vi.waitFor(() => expect(process.getActiveResourcesInfo()).not.toContain('TCPSocketWrap'), 5000);
    collectGarbage();
    return { resources: process.getActiveResourcesInfo().length, memory: process.memoryUsage().heapUsed };
  };

  const before = await connectMany(40);
  const after = await connectMany(100);
  await lab.close();
  expect(after.resources).toBeLessThanOrEqual(before.resources);
  expect(after.memory - before.memory).toBeLessThan(1_000_000);
});
