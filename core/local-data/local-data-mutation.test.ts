import { afterAll, expect, test, vi } from 'vitest';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase } from '#host/database/test-database.ts';
import { subscribeLocalDataChanges } from './local-change-events.ts';
import { localDataMutation } from './local-data-mutation.ts';

const host = await startTestDatabase();
afterAll(() => host.remove());

test('a change is told of once it is stored, and not when it fails', async () => {
  const changed = vi.fn();
  subscribeLocalDataChanges(changed);
  const count = localDataMutation(async (handle, fails: boolean) => {
    await setJSONValue(handle, 'count', Number(await getJSONValue(handle, 'count', 0)) + 1);
    expect(changed).not.toHaveBeenCalled();
    if (fails) throw new Error('no');
  });
  await expect(count(true)).rejects.toThrow('no');
  await count(false);
  expect(await getJSONValue(await openVelmoraDatabase(), 'count', 0)).toBe(1);
  expect(changed).toHaveBeenCalledOnce();
});
