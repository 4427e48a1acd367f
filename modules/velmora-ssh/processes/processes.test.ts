import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { ProcessSummary } from '#contract/ssh/processes.ts';
import { worked } from '#lab/fuzz/longest-turn.ts';
import { insideOf } from '#lab/inside-lab.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { measureCPU } from './measure-cpu.ts';
import type { Process } from './process.ts';
import { psProcesses, psScript } from './ps-processes.ts';
import { killAsRoot } from './signal-process.ts';

const { engine, open, shows } = createLabEngine();

/** A loaded machine takes its time. */
const eventually = <Value>(look: () => Value) => vi.waitFor(look, 15_000);

describe.skipIf(!labWorksHere)('processes', () => {
  let lab: Lab;
  let id: string;
  beforeAll(async () => {
    lab = await openLab();
    id = await open(await lab.start('sshd'));
    await shows(id, /\$ $/);
  });
  afterAll(async () => {
    await engine.close();
    await lab?.close();
  });

  const overview = (order: 'desc' | 'asc' = 'desc') => engine.getProcessOverview(id, 'memory', order);
  const find = async (name: string) =>
    (await overview()).processes.find((each) => each.name === name) as ProcessSummary;

  test('are told whole, whatever name one has given itself', async () => {
    const name = 'a) S 1\n2 (b';
    await engine.write(id, `cp /bin/sleep "$(printf 'a) S 1\\n2 (b')"; ./a* 1234 5 &\n`);
    const odd = await eventually(async () => {
      const found = await find(name);
      expect(found).toMatchObject({
        user: 'tester',
        state: 'sleeping',
        elapsed: expect.stringMatching(/^00:0/),
      });
      // It has just begun, and takes its memory as it goes.
      expect(found.memoryBytes).toBeGreaterThan(100_000);
      return found;
    });
    expect(Math.abs(odd.startedAt - Date.now())).toBeLessThan(60_000);
    expect(await engine.getProcessDetail(id, odd.pid, odd.identity)).toMatchObject({
      parentName: 'bash',
      tty: expect.stringMatching(/^pts\/\d+$/),
      nice: 0,
      command: `./${name} 1234 5`,
    });

    const { total, processes } = await overview('asc');
    expect(total).toBe(processes.length);
    expect(processes.map(({ memoryBytes }) => memoryBytes)).toEqual(
      processes.map(({ memoryBytes }) => memoryBytes).sort((a, b) => a - b),
    );
    const first = processes.find(({ pid }) => pid === 1) as ProcessSummary;
    // Those of the last look may still be ending.
    await eventually(async () => {
      const { total } = await overview();
      const { descendantCount } = await engine.getProcessDetail(id, 1, first.identity);
      expect(descendantCount).toBe(total - 1);
    });
  });

  test('know their age in a container whose clock began later than theirs', async () => {
    const start = 'echo 0.50 0.50 >/run/uptime; mount --bind /run/uptime /proc/uptime';
    execFileSync('nsenter', ['-t', insideOf(lab, 'sshd'), '-m', 'sh', '-c', start]);
    await eventually(async () => expect((await find('bash')).elapsed).toMatch(/[1-9]/));
  });

  test('get a signal only while they are the ones that were meant', async () => {
    await engine.write(id, 'cp /bin/sleep victim; ./victim 1234 &\n');
    const { pid, identity } = await eventually(async () => {
      const found = await find('victim');
      expect(found).toBeDefined();
      return found;
    });
    const former = identity.replace(/^\d+ \d+/, `${pid} 1`);
    for (const call of [
      () => engine.getProcessDetail(id, pid, former),
      () => engine.signalProcess(id, pid, former, 'KILL'),
      () => engine.signalProcess(id, pid, "'; kill $pid; '", 'KILL'),
    ]) {
      await expect(call()).rejects.toThrow('process identity changed');
    }
    expect(await find('victim')).toMatchObject({ pid });

    expect(await engine.signalProcess(id, pid, identity, 'TERM')).toEqual({ success: true });
    await eventually(async () => expect(await find('victim')).toBeUndefined());
    await expect(engine.signalProcess(id, pid, identity, 'TERM')).rejects.toThrow('process not found');
    await expect(engine.getProcessDetail(id, pid, identity)).rejects.toThrow('process not found');

    const { processes } = await overview();
    const foreign = processes.find(({ user }) => user === 'root') as ProcessSummary;
    mkdirSync(`${lab.folder}/home/bin`);
    const sudo = '#!/bin/sh\n[ "$1" != -n ] || exec test -e ~/no-password\nexec "$@"\n';
    writeFileSync(`${lab.folder}/home/bin/sudo`, sudo, { mode: 0o755 });
    writeFileSync(`${lab.folder}/home/.bashrc`, 'PATH=$HOME/bin:$PATH\n');
    const killForeign = () => engine.signalProcess(id, foreign.pid, foreign.identity, 'KILL');
    expect(await killForeign()).toMatchObject({
      success: false,
      code: 'permission_denied',
      terminalCommand: killAsRoot(foreign.pid, foreign.identity, 'KILL'),
    });
    writeFileSync(`${lab.folder}/home/no-password`, '');
    expect(await killForeign()).toEqual({ success: true });
  });

  test('are killed by root only while they are the ones that were meant', async () => {
    await engine.write(
      id,
      'PATH=$HOME/bin:$PATH; cp /bin/sleep "twin) S 1"; for i in 1 2; do ./twin* 1234 & done\n',
    );
    const victims = async () => (await overview()).processes.filter(({ name }) => name === 'twin) S 1');
    const [one, other] = await eventually(async () => {
      const found = await victims();
      expect(found).toHaveLength(2);
      return found as [ProcessSummary, ProcessSummary];
    });
    const ps = ['-m', '-p', 'ps', '-o', 'lstart=', '-p', String(other.pid)];
    const start = execFileSync('nsenter', ['-t', insideOf(lab, 'sshd'), ...ps], { env: { LC_ALL: 'C' } });
    const began = String(start).trim().replace(/\s+/g, ' ');

    for (const [{ pid }, identity, former] of [
      [one, one.identity, one.identity.replace(/ \d+/, ' 1')],
      // Where there is no /proc.
      [other, `${other.pid} ${began}`, `${other.pid} ${began.replace(/\d+$/, '1999')}`],
    ] as const) {
      await engine.write(id, `${killAsRoot(pid, former, 'KILL')}\n`);
      await shows(id, new RegExp(`^PID ${pid} has ended`, 'm'));
      expect((await victims()).map((each) => each.pid)).toContain(pid);
      await engine.write(id, `${killAsRoot(pid, identity, 'KILL')}\n`);
      await eventually(async () => expect((await victims()).map((each) => each.pid)).not.toContain(pid));
    }
  });
});

test('what a process takes now counts, not what it once took', async () => {
  const measure = measureCPU();
  const connection = {} as Connection;
  const at = async (clock: number, cpuSeconds: number) => {
    const process = { identity: '1', cpuPercent: 7, cpuSeconds } as Process;
    return (await measure(connection, { clock, processes: [process] })).processes[0]?.cpuPercent;
  };
  expect([await at(100, 50), await at(110, 55), await at(110.5, 55.5), await at(120, 55)]).toEqual([
    7, 50, 52.4, 0,
  ]);
});

test('servers without /proc are read from the columns of their "ps"', async () => {
  const mac = [
    'Tue Jan 02 2024 15:04:05',
    `    1     0 root             Ss   ??        0  37   0.0  0.1  13504  410232400   1:02.03 Mon Jan  1 10:00:00 2024     /sbin/launchd
  501     1 kim              R+   ttys001   5  31  99.5  1.2 201504  410232400  12:02.03 Tue Jan  2 15:03:05 2024     /Applications/My App.app/My App`,
    '/Applications/My App.app/My App --flag\n',
  ];
  const shown = (await psProcesses(mac, 501)).processes.map((each) => ({ ...each, ...each.times() }));
  expect(shown).toMatchObject([
    {
      pid: 1,
      name: 'launchd',
      startedAt: Date.UTC(2024, 0, 1, 10),
      elapsed: '1-05:04:05',
      state: 'sleeping',
    },
    {
      identity: '501 Tue Jan 2 15:03:05 2024',
      name: 'My App',
      user: 'kim',
      state: 'running',
      tty: 'ttys001',
      nice: 5,
      cpuPercent: 99.5,
      memoryBytes: 206_340_096,
      elapsed: '00:01:00',
      command: '/Applications/My App.app/My App --flag',
    },
  ]);

  const started = worked();
  expect((await psProcesses(['', '1 '.repeat(20_000), ' '.repeat(20_000)], 1)).processes).toEqual([]);
  const nameless = `${'1 '.repeat(12)}Tue Jan  2 15:03:05 2024${' '.repeat(200_000)}\r`;
  await psProcesses(['', nameless], 1);
  expect(worked() - started).toBeLessThan(1000);

  const env = { ...process.env, LC_ALL: 'C' };
  const own = execFileSync('/bin/sh', ['-c', psScript, 'sh', String(process.pid)], { env }).toString();
  const { processes } = await psProcesses(own.split('\0').slice(1), process.pid);
  expect(processes.find(({ pid }) => pid === process.pid)).toMatchObject({
    parentPid: process.ppid,
    command: expect.stringContaining(process.execPath),
  });
});
