import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, labHost } from '#lab/lab-engine.ts';
import { openConnection } from './connection/connection.ts';
import { runScript } from './run-script.ts';

const { engine, hostKey, open, shows } = createLabEngine();

describe.skipIf(!labWorksHere)("the server's tools", () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(async () => {
    await engine.close();
    await lab?.close();
  });

  /** Gives the lab's user this shell, with a start-up file that talks. */
  function giveShell(shell: string, startup: string) {
    const users = `${lab.folder}/etc/passwd`;
    writeFileSync(users, readFileSync(users, 'utf8').replace(/(\ntester:.*:).*/, `$1${shell}`));
    mkdirSync(`${lab.folder}/home/.config/fish`, { recursive: true });
    for (const file of ['.bashrc', '.cshrc', '.config/fish/config.fish']) {
      writeFileSync(`${lab.folder}/home/${file}`, `${startup}\necho 'Welcome {"a":1}'\n`);
    }
  }

  async function answers() {
    const id = await open(port);
    // Before, the process of the terminal is not yet a shell.
    await shows(id, /Welcome/);
    const [tmux, processes, systemd, docker] = await Promise.all([
      engine.listTmuxSessions(id),
      engine.getProcessOverview(id, 'cpu', 'desc'),
      engine.getSystemdOverview(id),
      engine.getDockerOverview(id),
    ]);
    await engine.disconnect(id);
    expect(processes.total).toBe(processes.processes.length);
    return { tmux, systemd: systemd.status, docker: docker.status, processes: processes.processes };
  }

  describe.each(['/bin/bash', '/usr/bin/fish', '/bin/csh'])('of a user with %s', (shell) => {
    test.skipIf(!existsSync(shell))('answer the same', async () => {
      giveShell(shell, '');
      expect(await answers()).toMatchObject({
        tmux: { available: true, sessions: [], path: '/usr/bin/tmux', version: expect.stringMatching(/^\d/) },
        systemd: { installed: true, available: false, errorCode: 'not_booted' },
        docker: { available: false },
        processes: expect.arrayContaining([
          expect.objectContaining({ user: 'tester', name: basename(shell) }),
        ]),
      });
    });
  });

  test('answer on a server that has little more than BusyBox', async () => {
    const applets = `${lab.folder}/home/applets`;
    mkdirSync(applets);
    const names = execFileSync('busybox', ['--list']).toString().trim().split('\n');
    for (const name of names) symlinkSync('/bin/busybox', `${applets}/${name}`);
    giveShell('/bin/bash', 'PATH=$HOME/applets');
    // Only this lab sees it.
    const [process = ''] = readFileSync(`${lab.folder}/sshd/pid`, 'utf8').split(' ');
    execFileSync('nsenter', ['-t', process, '-m', 'mount', '--bind', '/bin/busybox', '/bin/sh']);

    expect(await answers()).toMatchObject({
      tmux: { available: false, message: 'tmux not found' },
      systemd: { installed: false, errorCode: 'not_installed' },
      processes: expect.arrayContaining([expect.objectContaining({ user: 'tester', name: 'bash' })]),
    });
    const id = await open(port);
    await expect(engine.createTmuxSession(id, 'a')).rejects.toThrow('tmux not found');
  });

  test('get their own input where start-up files ask something, and so do files', async () => {
    giveShell('/bin/bash', 'read -r answer; echo "answered <$answer>"');
    const id = await open(port);
    await engine.write(id, 'prod\r');
    await shows(id, /answered <prod>/);
    const [{ pid = 0, identity = '' } = {}] = (await engine.getProcessOverview(id, 'cpu', 'desc')).processes;
    expect(await engine.getProcessDetail(id, pid, identity)).toMatchObject({ pid });
    expect(await engine.listSFTPDirectory(id, '~')).toMatchObject({ path: '/home/tester' });
    await engine.disconnect(id);
  });

  test('say nothing to a menu that stands in the place of a shell', async () => {
    giveShell('/bin/bash', '');
    const keys = `${lab.folder}/home/keys`;
    writeFileSync(keys, '');
    chmodSync(keys, 0o666);
    writeFileSync(`${lab.folder}/menu`, '#!/bin/sh\necho "3) Reboot"; echo "Choice:"; cat >>~/keys', {
      mode: 0o755,
    });
    const menu = await open(await lab.start('sshd.menu', { env: { LAB_SSHD: 'ForceCommand /mnt/menu' } }));
    await shows(menu, /Choice/);
    expect(await engine.detectOS(menu)).toBe('');
    for (const ask of [engine.listTmuxSessions, engine.getDockerOverview, engine.getSystemdOverview])
      await expect(ask(menu)).rejects.toMatchObject({
        message: 'no shell answers',
        details: { message: expect.stringContaining('Choice:') },
      });
    await expect(engine.typeAtPrompt(menu, 'reboot')).rejects.toThrow('no shell');
    expect(readFileSync(keys, 'utf8')).toBe('');
  });

  test('leave nothing behind that hangs', async () => {
    const knownHostPublicKey = await hostKey(port);
    const attempt = { signal: new AbortController().signal, log() {}, ask: null, showBanner() {} };
    const connection = await openConnection([labHost(port, { knownHostPublicKey })], attempt);
    const hanging = runScript(connection, 'sleep 4321; echo never', [], { timeout: 500 });
    await expect(hanging).rejects.toThrow('takes too long');
    await vi.waitFor(async () => {
      const { stdout } = await runScript(connection, 'cat /proc/[0-9]*/cmdline | tr "\\0" " "');
      expect(stdout).not.toContain('4321');
    }, 10_000);
    connection.close();
  });
});
