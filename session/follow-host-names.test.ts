import { expect, test, vi } from 'vitest';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { startTestDatabase } from '#host/database/test-database.ts';
import { findSessionServer } from './find-session-server.ts';
import { followHostNames } from './follow-host-names.ts';
import { wholeWay } from './leads-to-host.ts';
import { newSession } from './managed-session.ts';
import { SessionStore } from './session-store.ts';

test('a terminal has the new name of its host only while that leads to the same server', async () => {
  const data = await startTestDatabase();
  const sessions = new SessionStore();
  followHostNames(sessions);
  const host = await saveHost({ name: 'web', address: '10.0.0.1', port: 22, authMode: 'passwordless' });
  const wanted = { purpose: 'terminal', protocol: 'ssh', hostId: host.id, host } as const;
  const session = newSession('terminal', wanted);
  sessions.add({ ...session, way: wholeWay((await findSessionServer(session)).config) });
  const have = (name: string) =>
    vi.waitFor(() => expect(sessions.get('terminal')?.host).toEqual({ ...host, name }));

  await saveHost({ ...host, name: 'web, renamed', username: 'deploy' });
  await have('web, renamed');
  await saveHost({ ...host, name: 'mail', address: '10.0.0.2' });
  await new Promise((resolve) => setTimeout(resolve, 200));
  await have('web, renamed');
  await saveHost({ ...host, name: 'web again' });
  await have('web again');
  await data.remove();
});
