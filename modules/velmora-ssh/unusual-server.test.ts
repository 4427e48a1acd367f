import { afterAll, expect, test } from 'vitest';
import { createLabEngine, type HostConfig, labHost } from './lab-session.ts';
import { type Script, startScriptedServer } from './scripted-server.ts';

const { engine, hostKey, open, shows } = createLabEngine();
afterAll(() => engine.close());

test('a server without shells serves files, but no terminal', async () => {
  const server = await startScriptedServer({ hasShell: false });
  const knownHostPublicKey = await hostKey(server.port);
  expect(await engine.connect(labHost(server.port, { knownHostPublicKey }))).toMatchObject({
    ok: false,
    error: { code: 'ssh_connect_failed', message: expect.stringContaining('no terminal') },
  });

  const id = await open(server.port, { notificationPurpose: 'sftp' });
  await expect(engine.write(id, 'x')).rejects.toThrow('shell');
  expect(await engine.detectOS(id)).toBe('Scripted OS');
  server.close();
});

test.each<[string, Script, Partial<HostConfig>]>([
  ['gives no pseudo-terminal', { hasPTY: false }, {}],
  ['allows two channels, while ten commands want one', { channelLimit: 2 }, {}],
])('a terminal works where the server %s', async (_, script) => {
  const server = await startScriptedServer(script);
  const id = await open(server.port);
  await shows(id, /ready/);
  const answers = await Promise.all(Array.from({ length: 10 }, () => engine.detectOS(id)));
  expect(new Set(answers)).toEqual(new Set(['Scripted OS']));
  server.close();
});

test('no command is ever started behind a restricted shell', async () => {
  const server = await startScriptedServer();
  const id = await open(server.port, { restrictedShell: true });
  await expect(engine.detectOS(id)).rejects.toThrow('Restricted shell sessions only support');
  server.close();
});
