import { expect, test } from 'vitest';
import { readUnchanged, withLocalDataAccess } from './local-data-queue.ts';

test('steps run one after another, whatever becomes of the ones before', async () => {
  const log: string[] = [];
  const step = (name: string, wait: number) =>
    withLocalDataAccess(async () => {
      log.push(`${name} starts`);
      await new Promise((resolve) => setTimeout(resolve, wait));
      log.push(`${name} ends`);
      if (name === 'a') throw new Error('a failed');
      return name;
    });
  const failing = expect(step('a', 10)).rejects.toThrow('a failed');
  const results = await Promise.all([step('b', 0), withLocalDataAccess(() => log.length), failing]);
  expect(log).toEqual(['a starts', 'a ends', 'b starts', 'b ends']);
  expect(results.slice(0, 2)).toEqual(['b', 4]);
});

test('who reads what belongs together holds up no change, and reads anew after one', async () => {
  const record = { address: 'old', password: 'old' };
  const { promise: keyring, resolve: unlock } = Promise.withResolvers<void>();
  const reading = readUnchanged(async () => {
    const { address } = record;
    await keyring;
    return [address, record.password];
  });
  await new Promise((resolve) => setTimeout(resolve));
  await withLocalDataAccess(() => Object.assign(record, { address: 'new', password: 'new' }));
  unlock();
  expect(await reading).toEqual(['new', 'new']);
});
