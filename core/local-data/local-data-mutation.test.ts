import { afterAll, expect, test, vi } from 'vitest';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase } from '#host/database/test-database.ts';
import { subscribeLocalDataChanges } from './local-change-events.ts';
import { localDataMutation } from './local-data-mutation.ts';

const host = await startTestDatabase();
afterAll(() => host.remove());

test('a change that a broken link takes back is made again, and told of once', async () => {
  let breaks = 2;
  const count = localDataMutation(async (handle) => {
    await setJSONValue(handle, 'count', Number(await getJSONValue(handle, 'count', 0)) + 1);
    if (breaks-- > 0) await host.rollBackOpenTransactions();
  });
  const changed = vi.fn();
  subscribeLocalDataChanges(changed);
  await count();
  expect(await getJSONValue(await openVelmoraDatabase(), 'count', 0)).toBe(1);
  expect(changed).toHaveBeenCalledOnce();

  breaks = 100;
  await expect(count()).rejects.toMatchObject({ code: 'transaction_ended' });
  expect(await getJSONValue(await openVelmoraDatabase(), 'count', 0)).toBe(1);
});
