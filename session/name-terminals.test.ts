import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { newSession } from './managed-session.ts';
import { nameTerminals } from './name-terminals.ts';
import { SessionStore } from './session-store.ts';

let data: TestDatabase;
beforeAll(async () => {
  data = await startTestDatabase();
});
afterAll(() => data.remove());

test('a terminal keeps its number for life, and tells when another server has its name', async () => {
  const [shop, web] = await Promise.all(
    ['shop', 'web', 'Web'].map((name) => saveHost({ name, address: 'a', port: 22, authMode: 'manual' })),
  );
  const sessions = new SessionStore();
  nameTerminals(sessions);
  const open = (id: string, host = shop, purpose: 'terminal' | 'sftp' = 'terminal') => {
    const target = { kind: 'shell' } as const;
    const wanted = { hostId: host?.id ?? '', protocol: 'ssh', purpose, target, cols: 80, rows: 24 } as const;
    sessions.add(newSession(id, wanted));
    if (host) sessions.update(id, { host });
  };
  const have = (expected: Record<string, [number: number, hasNamesake: boolean]>) =>
    vi.waitFor(() => {
      const found = sessions.list().map(({ id, number, hasNamesake }) => [id, [number, hasNamesake]]);
      expect(Object.fromEntries(found)).toEqual(expected);
    });

  open('one');
  open('files', shop, 'sftp');
  open('two');
  await have({ one: [1, false], files: [0, false], two: [2, false] });
  sessions.remove('one');
  sessions.update('files', { purpose: 'terminal' });
  open('three');
  open('other', web);
  await have({ files: [1, false], two: [2, false], three: [3, false], other: [1, true] });
});
