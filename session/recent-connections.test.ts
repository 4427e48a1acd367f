/*
 * Records, lists and forgets recent hosts in a test database, in a single test whose steps build
 * on the rows that earlier ones left.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import {
  clearSessionHistories,
  deleteSessionHistory,
  listSessionHistories,
} from './recent-connections.host.ts';
import { recordRecentConnection } from './record-recent-connection.ts';

let data: TestDatabase;
beforeAll(async () => {
  data = await startTestDatabase();
});
afterAll(() => data.remove());

const connect = (id: string) => recordRecentConnection({ id, name: `host ${id}`, address: `${id}.test` });
const recent = async () => (await listSessionHistories()).map(({ hostId }) => hostId);

test('the hosts stand in the order of their last connection, as many as the user wants', async () => {
  // By `connectedAt`, b gets 2 and c 3. The second call for a deletes its row with 1 and writes
  // one with 4.
  await Promise.all(['a', 'b', 'c', 'a'].map(connect));
  expect(await recent()).toEqual(['a', 'c', 'b']);
  await deleteSessionHistory('recent:c');
  expect(await recent()).toEqual(['a', 'b']);

  const database = await openVelmoraDatabase();
  await setJSONValue(database, 'settings_shared', { terminal: { maxSessionHistories: 5 } });
  // With a and b that makes eleven hosts. The limit of 5 counts as ten, so only b, the oldest,
  // drops out.
  for (let number = 1; number <= 9; number++) await connect(`${number}`);
  // Ten at least.
  expect(await recent()).toEqual(['9', '8', '7', '6', '5', '4', '3', '2', '1', 'a']);

  await clearSessionHistories();
  expect(await recent()).toEqual([]);
});
