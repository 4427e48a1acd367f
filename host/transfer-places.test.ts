import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { labWorksHere, openLab } from '#lab/lab.ts';
import { labHost } from '#lab/lab-engine.ts';
import { createHostCore } from './create-host-core.ts';

test.skipIf(!labWorksHere)("a page's transfers stay in the app's folders", async () => {
  const lab = await openLab();
  const port = await lab.start('sshd');
  const outside = join(lab.folder, 'outside');
  mkdirSync(outside);
  writeFileSync(join(outside, 'secret'), 'secret');
  const core = await createHostCore({ dataFolder: join(lab.folder, 'data') });
  const ssh = core.services.VelmoraSSH;
  const uri = (path: string) => pathToFileURL(path).href;

  const first = await ssh.connect(labHost(port));
  if (first.ok || first.error.code !== 'ssh_host_key_unknown') throw new Error('The server showed no key.');
  const result = await ssh.connect(labHost(port, { knownHostPublicKey: first.error.details.publicKey }));
  if (!result.ok) throw new Error(result.error.message);
  const { id } = result.session;

  const secret = uri(join(outside, 'secret'));
  await expect(ssh.uploadSFTPFileWithProgress(id, 't', secret, '~/got')).rejects.toThrow('permission denied');
  for (const path of [join(outside, 'new'), join(lab.folder, 'data/ssh/new')]) {
    await expect(ssh.downloadSFTPFileWithProgress(id, 't', '~/.bashrc', uri(path))).rejects.toThrow(
      'permission denied',
    );
    expect(existsSync(path)).toBe(false);
  }
  const inside = `${core.facts.get().cacheDirectory}/new%20file`;
  await ssh.downloadSFTPFileWithProgress(id, 't', '~/.bashrc', inside);
  expect(await core.services.files.readText(inside)).toContain('bash');

  await core.close();
  await lab.close();
});
