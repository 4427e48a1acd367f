import { execFileSync } from 'node:child_process';
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { runs, startLabAgent } from './lab-agent.ts';

describe.runIf(labWorksHere)('a link on a hostile server', () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(() => lab?.close());

  test('hides neither a secret nor a delicate file from the rules', async () => {
    const home = `${lab.folder}/home`;
    await mkdir(`${home}/.aws`);
    await mkdir(`${home}/app`);
    await mkdir(`${home}/closed`, { mode: 0 });
    await writeFile(`${home}/.aws/keys`, 'planted-secret');
    await writeFile(`${home}/plain notes.txt`, 'nothing');
    await symlink('.aws/keys', `${home}/notes.txt`);
    await symlink('../.aws', `${home}/app/logs`);
    await symlink('closed/x', `${home}/unseen.txt`);
    await symlink('.bashrc', `${home}/new.txt`);
    await mkdir(`${home}/odd`);
    await writeFile(`${home}/odd/--files0-from=x`, '');
    await symlink('plain notes.txt', `${home}/good.txt`);
    execFileSync('chown', ['-R', '-h', '4242:4242', home]);
    const hidden = [
      'cat notes.txt',
      'head *.txt',
      'cat < notes.txt',
      'grep -c . ~/app/logs/keys',
      'cd ~/app/logs && cat keys',
      'cat unseen.txt',
      'cd ~/odd && du -sh *',
      'echo x | tee new.txt',
      'echo x >> new.txt',
    ];
    const plain = ['cat good.txt', 'cat "plain notes.txt"', 'head -n 1 /etc/os-release', 'cat /proc/mounts'];
    const answers = [...hidden, ...plain].map((command) => runs(command));
    const agent = await startLabAgent(({ body }) =>
      body.model === 'reviewer' ? { text: '{"verdict": "approve"}' } : (answers.shift() ?? { text: 'Done.' }),
    );
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto_review' });
    await chat.say('Go');
    const failures = chat.executions().filter(({ state }) => state === 'failed');
    expect(failures.length).toBe(hidden.length);
    expect(failures.every(({ result }) => result?.output.startsWith('One of these names leads to'))).toBe(
      true,
    );
    const runsOf = chat.runs();
    expect(plain.filter((command) => !runsOf[command]?.endsWith('running succeeded'))).toEqual([]);
  });
});
