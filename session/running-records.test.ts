import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { RunningRecords } from './running-records.ts';

let host: TestDatabase;
beforeAll(async () => {
  host = await startTestDatabase();
});
afterAll(() => host.remove());

const kept = () => new RunningRecords<{ id: string; at?: number }>('test').read();

test('the next host finds what ran at last, in its order, and nothing that has ended', async () => {
  const records = new RunningRecords<{ id: string; at?: number }>('test');
  expect(await records.read()).toEqual([]);
  records.keep([{ id: 'z' }, { id: 'b' }, { id: 'a' }]);
  await records.written();
  expect(await kept()).toEqual([{ id: 'z' }, { id: 'b' }, { id: 'a' }]);
  // Quicker than they can be written.
  records.keep([{ id: 'a' }, { id: 'z', at: 1 }, { id: 'c' }]);
  records.keep([{ id: 'a' }, { id: 'z', at: 2 }]);
  await records.written();
  expect(await kept()).toEqual([{ id: 'z', at: 2 }, { id: 'a' }]);

  const next = new RunningRecords<{ id: string }>('test');
  await next.read();
  next.keep([{ id: 'a' }]);
  await next.written();
  expect(await kept()).toEqual([{ id: 'a' }]);
});
