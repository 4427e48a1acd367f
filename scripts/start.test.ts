import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

test.skipIf(process.platform === 'win32')('a start runs no code from the folders above', () => {
  const above = realpathSync(mkdtempSync(join(tmpdir(), 'velmora.')));
  const app = join(above, 'app');
  const write = (path: string, content: string, mode = 0o600) => {
    mkdirSync(dirname(join(above, path)), { recursive: true });
    writeFileSync(join(above, path), content, { mode });
  };
  write('node_modules/.bin/sh', '#!/bin/sh\necho intruder', 0o700);
  write('node_modules/intruder/index.js', 'console.log("intruder")');
  const program = `try { require('intruder'); } catch {}
console.log(require('node:module').getCompileCacheDir());
require('node:fs').mkdirSync('.tools/new/dist', { recursive: true });`;
  write('app/node_modules/vite/bin/vite.js', program);
  write('app/host/main.ts', program);
  write('app/host/meet-running-host.ts', `${program} process.exitCode = 1;`);
  write('app/package-lock.json', '');
  write('app/node_modules/made-from', execFileSync('cksum', { input: '', encoding: 'utf8' }));
  mkdirSync(join(app, 'node_modules/.bin'));
  symlinkSync(process.execPath, join(app, 'node_modules/.bin/node'));
  for (const name of ['start', 'scripts']) cpSync(name, join(app, name), { recursive: true });

  const said = execFileSync('sh', ['-c', '"$0" 2>&1', join(app, 'start')], { encoding: 'utf8' });
  const own = expect.stringContaining(app);
  expect(said.trim().split('\n')).toEqual([own, 'Building the page ...', own, own]);
  rmSync(above, { recursive: true });
});
