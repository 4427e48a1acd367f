import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import type { Lab } from './lab.ts';

/** Puts a disk of 1 MB that only "sshd" sees into a folder at home. It holds a file "old" of the user's. */
export function mountSmallDisk(lab: Lab, folder: string, mode?: 'ro'): void {
  const path = `/home/tester/${folder}`;
  const commands = [
    `mount -t tmpfs -o size=1m,uid=4242 tmpfs '${path}'`,
    `printf old > '${path}/old'; chown 4242:4242 '${path}/old'`,
    ...(mode ? [`mount -o remount,${mode} '${path}'`] : []),
  ];
  execFileSync('nsenter', ['-t', insideOf(lab, 'sshd'), '-m', 'sh', '-c', commands.join('; ')]);
}

/** The first process of a server. It sees what the server sees. */
export function insideOf(lab: Lab, server: string): string {
  const pid = readFileSync(`${lab.folder}/${server}/pid`, 'utf8').split(' ')[0] as string;
  return readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ')[0] as string;
}

/** Signals all processes of a server: stopped ones are a machine that hangs. */
export function signalAll({ folder }: Lab, name: string, signal: 'SIGSTOP' | 'SIGCONT'): void {
  const parents = readdirSync('/proc')
    .filter((pid) => /^\d+$/.test(pid))
    .flatMap((pid) => {
      try {
        const [, parent] = /\) \S (\d+)/.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? [];
        return [[Number(pid), Number(parent)] as const];
      } catch {
        return []; // ended meanwhile
      }
    });
  const send = (pid: number) => {
    process.kill(pid, signal);
    for (const [child, parent] of parents) if (parent === pid) send(child);
  };
  send(Number.parseInt(readFileSync(`${folder}/${name}/pid`, 'utf8'), 10));
}
