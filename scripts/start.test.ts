import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';

describe.skipIf(process.platform === 'win32')('a start', () => {
  let above: string;
  let app: string;
  const write = (path: string, content: string, mode = 0o600) => {
    mkdirSync(dirname(join(above, path)), { recursive: true });
    writeFileSync(join(above, path), content, { mode });
  };

  beforeEach(() => {
    // The temporary folder may itself be a symbolic link. The tests compare printed paths with
    // `app`, so it has to be the resolved one.
    above = realpathSync(mkdtempSync(join(tmpdir(), 'velmora.')));
    app = join(above, 'app');
    write('app/host/meet-running-host.ts', 'process.exitCode = 1;');
    write('app/package-lock.json', '');
    // The checksum of empty input fits the empty package-lock.json above. Once a test writes '{}'
    // there, the two differ.
    write('app/node_modules/made-from', execFileSync('cksum', { input: '', encoding: 'utf8' }));
    mkdirSync(join(app, 'node_modules/.bin'));
    symlinkSync(process.execPath, join(app, 'node_modules/.bin/node'));
    for (const name of ['start', 'scripts']) cpSync(name, join(app, name), { recursive: true });
  });
  afterEach(() => rmSync(above, { recursive: true }));

  test('runs no code from the folders above', () => {
    write('node_modules/.bin/sh', '#!/bin/sh\necho intruder', 0o700);
    write('node_modules/intruder/index.js', 'console.log("intruder")');
    const program = `try { require('intruder'); } catch {}
console.log(require('node:module').getCompileCacheDir());`;
    // After node and the script, index 4 is the third argument: the folder for the built page.
    // Creating it is all that this Vite does.
    write(
      'app/node_modules/vite/bin/vite.js',
      `${program} require('node:fs').mkdirSync(process.argv[4], { recursive: true });`,
    );
    write('app/host/main.ts', program);
    write('app/host/meet-running-host.ts', `${program} process.exitCode = 1;`);

    const said = execFileSync('sh', ['-c', '"$0" 2>&1', join(app, 'start')], { encoding: 'utf8' });
    const own = expect.stringContaining(app);
    // One line each from meet-running-host.ts, the start itself, Vite and main.ts. A line from an
    // intruder would make the list longer, and a compile cache outside the app would fail `own`.
    expect(said.trim().split('\n')).toEqual([own, 'Building the page ...', own, own]);
  });

  test('that breaks off leaves the last page and packages in their place', () => {
    // The start before was killed while it put the next page there.
    write('app/.tools/old/dist/last', '');
    // `true` has ended when spawnSync returns, so the folder bears the number of a process that no
    // longer runs.
    write(`app/.tools/new-${spawnSync('true').pid}/dist/half`, '');
    write(
      'app/node_modules/vite/bin/vite.js',
      `require('node:fs').mkdirSync(process.argv[4], { recursive: true }); process.exitCode = 1;`,
    );
    expect(spawnSync(join(app, 'start')).status).toBe(1);
    expect(readdirSync(join(app, 'dist'))).toEqual(['last']);

    for (const name of ['package.json', 'package-lock.json', '.npmrc']) write(`app/${name}`, '{}');
    // With any argument but --version the test in brackets is false and the script ends with
    // status 1, so this npm can't install anything.
    write('npm', '#!/bin/sh\n[ "$1" = --version ] && echo 11', 0o700);
    const failed = spawnSync(join(app, 'start'), { env: { PATH: `${above}:${process.env.PATH}` } });
    expect(String(failed.stderr)).toContain('packages are untouched');
    expect(readdirSync(app)).not.toContain('.tools');
    expect(readdirSync(join(app, 'node_modules'))).toContain('vite');
  });

  test('waits for what another one is making, unless that was killed', async () => {
    for (const name of ['package.json', 'package-lock.json', '.npmrc']) write(`app/${name}`, '{}');
    write('app/host/main.ts', 'console.log("runs");');
    write(
      'app/node_modules/vite/bin/vite.js',
      `require('node:fs').mkdirSync(process.argv[4], { recursive: true });`,
    );
    cpSync(join(app, 'node_modules'), join(above, 'packages'), { recursive: true });
    // The first one takes its time.
    const npm = `#!/bin/sh
if [ "$1" = --version ]; then echo 11; exit; fi
echo >>"$0.runs"
if mkdir "$0.begun" 2>/dev/null; then while [ ! -e "$0.goes-on" ]; do sleep 0.1; done; fi
cp -R "\${0%/*}/packages" "$3/node_modules"`;
    // `mkdir` succeeds just once, so the first run waits for npm.goes-on, while later ones copy
    // the packages at once. Each run adds a newline to npm.runs.
    write('npm', npm, 0o700);
    const env = { PATH: `${above}:${process.env.PATH}` };
    const start = (folder = app) => {
      const child = spawn(join(folder, 'start'), { env, stdio: ['ignore', 'pipe', 'pipe'] });
      return { child, said: text(child.stdout) };
    };
    const hasBegun = () => vi.waitFor(() => expect(readdirSync(above)).toContain('npm.begun'));

    const killed = start();
    await hasBegun();
    // Copied before the kill, so the copy contains the half-made state of a start that ran in
    // another folder.
    execFileSync('cp', ['-R', app, join(above, 'copy')]);
    killed.child.kill('SIGKILL');
    // Its npm still runs.
    expect(await start().said).toBe('runs\n');
    expect(await start(join(above, 'copy')).said).toBe('runs\n');

    // Makes the next npm wait again, restarts the count of its runs, and has the packages
    // installed anew.
    for (const name of ['npm.begun', 'npm.runs', 'app/node_modules/made-from'])
      rmSync(join(above, name), { recursive: true });
    const first = start();
    await hasBegun();
    const second = start();
    // npm may go on only after the second start has said that it waits; otherwise the two might
    // never overlap.
    expect(String(await once(second.child.stderr, 'data'))).toContain('Waiting');
    write('npm.goes-on', '');
    expect(await Promise.all([first.said, second.said])).toEqual(['runs\n', 'runs\n']);
    // A single newline: two starts shared one run of npm.
    expect(readFileSync(join(above, 'npm.runs'), 'utf8')).toBe('\n');
    expect(readdirSync(app)).not.toContain('.tools');
  });
});
