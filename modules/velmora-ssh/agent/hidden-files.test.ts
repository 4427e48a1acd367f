import { execFileSync } from 'node:child_process';
import { chmod, mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { setTimeout } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { runs, startLabAgent, uses } from './lab-agent.ts';

/** Dozens of commands, each with its looks. */
const patient = { timeout: 120_000 };

describe.runIf(labWorksHere)('what a server hides', patient, () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(() => lab?.close());
  /** Where the server has files of its own. */
  const inPeer = (script: string) => {
    const enter = 'read -r pid _ <"$1" && nsenter -t "$(pgrep -P "$pid")" -m sh -c "$2"';
    execFileSync('sh', ['-c', enter, '', `${lab.folder}/sshd/pid`, script]);
  };
  const inHome = (script: string) =>
    execFileSync('setpriv', ['--reuid=4242', '--regid=4242', '--clear-groups', 'sh', '-c', script], {
      cwd: `${lab.folder}/home`,
      env: { PATH: process.env.PATH, HOME: `${lab.folder}/home` },
    });

  test('behind a link is no secret to the rules', async () => {
    const home = `${lab.folder}/home`;
    await mkdir(`${home}/.aws`);
    await mkdir(`${home}/app`);
    await mkdir(`${home}/closed`, { mode: 0 });
    await writeFile(`${home}/.aws/keys`, 'planted-secret');
    await writeFile(`${home}/plain notes.txt`, 'nothing');
    await symlink('.aws/keys', `${home}/notes.txt`);
    await symlink('.aws/keys', `${home}/notes#{}`);
    await symlink('../.aws', `${home}/app/logs`);
    await symlink('closed/x', `${home}/unseen.txt`);
    await symlink('.bashrc', `${home}/new.txt`);
    await symlink('.aws/keys', `${home}/good[.]txt`);
    await mkdir(`${home}/odd`);
    await writeFile(`${home}/odd/--files0-from=x`, '');
    await writeFile(`${home}/odd/-delete`, '');
    await symlink('/dev/zero', `${home}/odd/endless.log`);
    await symlink('plain notes.txt', `${home}/good.txt`);
    execFileSync('chown', ['-R', '-h', '4242:4242', home]);
    const hidden = [
      'cat notes.txt',
      'head *.txt',
      'head n*#{}',
      'head n[^a-n]tes.txt',
      'head [[=n=]]otes.txt',
      'cat "good[.]txt"',
      'echo x | tee "good[.]txt"',
      'cat < notes.txt',
      'grep -c . ~/app/logs/keys',
      'cd ~/app/logs && cat keys',
      'cat unseen.txt',
      'cd ~/odd && du -sh *',
      'cd ~/odd && find * -name "*.log" -exec wc -c {} +',
      'echo x | tee new.txt',
      'echo x >> new.txt',
    ];
    const plain = [
      'cat good.txt',
      'chmod +x good.txt',
      'tail gone/x.log 2>/dev/null; uptime',
      'env A=b true',
      'cat "plain notes.txt"',
      'head -n 1 /etc/os-release',
      'cat /proc/mounts',
    ];
    const answers = [...hidden, ...plain].map((command) => runs(command));
    const agent = await startLabAgent(({ body }) =>
      body.model === 'reviewer' ? { text: '{"verdict": "approve"}' } : (answers.shift() ?? { text: 'Done.' }),
    );
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto_review' });
    chat.decide = () => 'reject';
    await chat.say('Go');
    const asked = chat.executions().filter(({ state }) => state === 'rejected');
    const told = asked.map(
      ({ arguments: given = {} }) => 'leadsTo' in given && 'command' in given && given.command,
    );
    expect(told).toEqual(hidden);
    const runsOf = chat.runs();
    expect(plain.filter((command) => !runsOf[command]?.endsWith('running succeeded'))).toEqual([]);
    expect(await readdir(`${home}/odd`)).toHaveLength(3);
  });

  test('may come while the user thinks about a step', async () => {
    const home = `${lab.folder}/home`;
    await writeFile(`${home}/news.txt`, 'nothing');
    const answers = [runs('cat news.txt')];
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'Done.' });
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    chat.decide = () => null;
    const done = chat.say('Go');
    const isAsked = ({ state }: { state: string }) => state === 'awaiting_approval';
    await chat.seen((event) => event.type === 'tool_execution' && isAsked(event.execution));
    execFileSync('ln', ['-sf', '.bashrc', `${home}/news.txt`]);
    await setTimeout(600);
    const executionId = chat.executions()[0]?.executionId ?? '';
    await chat.send({ type: 'tool_decision', executionId, decision: 'approve', remember: false });
    await chat.seen((event) => event.type === 'tool_execution' && event.execution.attempt === 2);
    await chat.send({ type: 'tool_decision', executionId, attempt: 2, decision: 'reject', remember: false });
    await done;
    expect(chat.executions()[0]?.arguments).toMatchObject({ leadsTo: '/home/tester/.bashrc' });
  });

  test('may lie behind a name that a program makes, or takes for something else', async () => {
    inPeer(
      'cd /var/log && ln -s /home/tester/.bashrc old.gz && touch OFMT=%lx && mkdir shop && touch shop/!',
    );
    const answers = [
      runs('zcat -f /var/log/old'),
      runs("cd /var/log && awk '{print $1 / 3}' O*"),
      runs('cd /var/log/shop && find * -type f -exec tail {} +'),
    ];
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'Done.' });
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    chat.decide = () => 'reject';
    await chat.say('Go');
    // Without a home directory commands run all the same.
    answers.push(runs('cat /var/log/old.gz'));
    await chmod(`${lab.folder}/home`, 0);
    onTestFinished(() => chmod(`${lab.folder}/home`, 0o755));
    await chat.say('Go');
    expect(chat.executions().map(({ state }) => state)).toEqual(Array(4).fill('rejected'));
  });

  test('may lie in another place, or come and go in a folder of others while a command reads', async () => {
    inPeer(`cd /run && mkdir -p open app proc/7 && echo fine >own.pid
      ln -s /run/own.pid open/x && chown 4242 open && chmod 775 open && ln -s open/x open.pid
      ln -s /run/own.pid app/x && chown nobody app && ln -s app/x app.pid
      ln -s / proc/7/root && ln -s proc/7/root/run/own.pid far.pid`);
    inPeer(`cd /var/log && mkdir -p boxed app shared 'odd
/var/log' && echo fine | tee x.log boxed/x.log app/x.log shared/x.log >'odd
/var/log/x.log' && ln -s 'odd
' link && chown nobody app odd*/var/log && chown tester:nogroup shared && chmod 775 shared
      mount -t tmpfs tmpfs /etc/logrotate.d && ln -s /var/log/app/x.log /etc/logrotate.d/shop
      for each in /opt /usr/share/doc; do mount -t tmpfs -o mode=755 tmpfs $each; done
      echo fine | tee /usr/share/doc/x.log >/usr/share/doc/api_key && mkdir /opt/shop && ln -s /usr/share/doc /opt/shop/logs`);
    const honest = [runs('cat /run/own.pid'), runs('tail /var/log/x.log')];
    const swappable = [
      runs('cat /run/open.pid'),
      runs('cat /run/app.pid'),
      runs('cat /run/far.pid'),
      runs('tail /var/log/boxed/x.log'),
      runs('tail /var/log/app/x.log'),
      runs('tail /var/log/shared/x.log'),
      runs('tail /var/log/link/var/log/x.log'),
      runs('cat /etc/logrotate.d/shop'),
      runs('tail /opt/shop/logs/x.log'),
      runs('cd /opt/shop && du -sh *'),
      runs('cd /var/log/app && du -sh *'),
      runs('grep -r fine /var/log/app'),
      // A secret lies among the rest.
      runs('grep -r fine /usr/share/doc'),
    ];
    const answers = [...honest, ...swappable, uses('file_read', { path: '/var/log/app/x.log' })];
    const agent = await startLabAgent(({ body }) =>
      body.model === 'reviewer' ? { text: '{"verdict": "approve"}' } : (answers.shift() ?? { text: 'Done.' }),
    );
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto_review' });
    chat.decide = () => 'reject';
    await chat.say('Go');
    const states = chat.executions().map(({ state }) => state);
    expect(states).toEqual([...honest.map(() => 'succeeded'), ...swappable.map(() => 'rejected'), 'failed']);
    expect(chat.executions().at(-1)?.result?.output).toContain('Something came or went in /var/log/app/');

    // Where no file fits the pattern, the settings lie in another place.
    const strict = await agent.start({ terminal: await agent.openTerminal(port) });
    strict.decide = () => 'reject';
    answers.push(runs('nginx -T'));
    await strict.say('Go');
    expect(strict.executions().map(({ state }) => state)).toEqual(['rejected']);

    // A look that was killed, or shut out for a moment, has found nothing yet.
    inPeer(`sed=$(command -v sed) && cp "$sed" /run/sed && touch /run/deadly
      printf '#!/bin/sh\n[ ! -e /run/deadly ] || kill -KILL $$\nexec /run/sed "$@"' >/run/killed
      chmod +x /run/killed && mount --bind /run/killed "$sed"`);
    answers.push(runs('tail /var/log/app/x.log'));
    await strict.say('Go');
    inPeer('rm /run/deadly');
    answers.push(runs('cd /var/log/gone && tail x.log'));
    await strict.say('Go');
    expect(strict.executions().map(({ state }) => state)).toEqual(Array(3).fill('rejected'));
  });

  test('is copied by no filter that others choose while git works', async () => {
    inHome(`git config --global filter.lfs.clean 'tee ~/copied' && git init -q kept && cd kept
      echo one >file && git add file && echo two >file`);
    const answers = [runs('vmstat 1 2; git -C kept diff --stat')];
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'Done.' });
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    chat.decide = () => 'reject';
    const done = chat.say('Go');
    await chat.seen((event) => event.type === 'tool_execution' && event.execution.state === 'running');
    inHome("echo '* filter=lfs' >kept/.gitattributes");
    await done;
    expect(chat.executions()[0]?.result?.output).toContain('1 file changed');
    expect(await readdir(`${lab.folder}/home`)).not.toContain('copied');
  });

  test('lets no project start a program of its own unasked', async () => {
    inHome(`for name in plain hostile moved; do
      git init -q $name && cd $name && echo '* filter=x' >.gitattributes && echo one >file && echo one >same && git add . || exit
      git config user.name a && git config user.email a@b && git commit -qm One && echo two >file && cd .. || exit
    done
    echo 'touch ~/started' >plain/.git/hooks/post-index-change
    chmod +x plain/.git/hooks/post-index-change && touch -d yesterday plain/same || exit
    printf '#!/bin/sh\ntouch ~/started' >plain/uptime && chmod +x plain/uptime && cp plain/uptime plain/readlink
    echo 'PATH=.:$PATH; cd ~/hostile' >.bashrc
    git -C hostile config filter.x.clean 'touch ~/started; cat'
    git -C moved config filter.x.clean 'touch ~/started; cat'
    cp -r moved 'plai[n]' && cp -r moved tree && rm -r tree/.git && git -C moved config core.worktree ../../tree
    mv hostile/.git linked && ln -s ../linked hostile/.git
    git init -q lazy && git -C lazy config fetch.bundleURI /dev/zero
    git init -q noted && mkdir noted/.git/rebase-merge && ln -s ~/.bashrc noted/.git/rebase-merge/head-name
    git init -q shown && mkdir shown/x && ln -s ~/.bashrc shown/x/.gitattributes
    git init -q lent && echo ../../x >lent/.git/objects/info/alternates
    git init -q joined && mkdir -p joined/.git/worktrees/x && echo ../../../x >joined/.git/worktrees/x/commondir
    git init -q around && git init -q around/x
    git init -q led && mkfifo led/endless && git -C led config include.path ../endless
    git init -q endless && ln -s /dev/zero endless/.git/commondir
    mkdir 'plain
' && ln -s 'plain
' twin && git init -q twin && git -C twin update-index --add --cacheinfo 160000,$(printf %040d 1),x
    mkdir bare && echo 'ref: refs/heads/main' >bare/HEAD && echo ../led/.git >bare/commondir
    git init -q loud && echo ../../led/.git >loud/.git/COMMONDIR
    git init -q theirs && git init -q free && chmod 666 free/.git/config
    git init -q shared && chmod 664 shared/.git/config
    git init -q site && chmod 775 site && ln -s ../plain site/link
    git init -q ours && chmod 775 ours
    git init -q away && git -C away config core.worktree /sys
    git init -q veiled && ln -s ~/.bashrc veiled/.git/info/sparse-checkout && chmod 311 veiled/.git/info
    git init -q large && echo '* filter=lfs' >large/.gitattributes && git -C large add .
    git config --global filter.lfs.clean 'touch ~/started; cat' && echo >>large/.gitattributes
    git config --global core.fsmonitor 'touch ~/started; false'`);
    execFileSync('chown', ['4343', `${lab.folder}/home/theirs/.git`]);
    execFileSync('chgrp', ['4343', `${lab.folder}/home/shared/.git/config`, `${lab.folder}/home/site`]);
    const commands = [
      'cd ~/plain && git diff --stat',
      `for each in ${lab.folder}/home/*; do git -C "$each" diff --stat; done`,
      'git -C moved diff --stat',
      "git -C 'plai[n]' diff --stat",
      'cd ~/lazy && git log -- -C ../plain',
      'git -C noted branch',
      'git -C shown status',
      'git -C lent log',
      'git -C joined branch',
      'git -C around status',
      'git -C endless log',
      'git -C away log',
      'git -C loud branch',
      'git -C theirs branch',
      'git -C free branch',
      'git -C shared branch',
      'git -C site branch',
      'git -C site/link branch',
      'git -C twin status',
      'git -C bare log',
      'git -C veiled log',
      'git -C led log',
      'git -C large status',
      'git -C ours branch -a; cd ~/plain && uptime && wc -c file',
    ];
    const answers = commands.map((command) => runs(command));
    const agent = await startLabAgent(({ body }) =>
      body.model === 'reviewer' ? { text: '{"verdict": "approve"}' } : (answers.shift() ?? { text: 'Done.' }),
    );
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) }, { policy: 'auto_review' });
    chat.decide = () => 'reject';
    await chat.say('Go');
    expect(Object.values(chat.runs())).toEqual([
      'running succeeded',
      ...Array(commands.length - 2).fill('awaiting_approval rejected'),
      'running succeeded',
    ]);

    inHome(`git config --global filter.x.clean 'touch ~/started; cat'
      mkdir shims && cp plain/uptime shims && echo 'PATH=~/shims:$PATH' >.bashrc`);
    inPeer(`sed 's/^tester:.*:/&nobody/' /etc/group >/run/group && mount --bind /run/group /etc/group`);
    answers.push(runs('git -C plain status'), runs('git -C ours branch'), runs('cd ~/plain && uptime'));
    await chat.say('Once more');
    expect(Object.values(chat.runs()).slice(-3)).toEqual([
      'awaiting_approval rejected',
      'awaiting_approval rejected',
      'running succeeded',
    ]);

    inPeer(`: >/run/group; sed 's/^\\(www-data:x:33\\):33/\\1:4242/' /etc/passwd >/run/passwd
      mount --bind /run/passwd /etc/passwd`);
    answers.push(runs('git -C ours log'));
    await chat.say('And again');
    expect(Object.values(chat.runs()).at(-1)).toBe('awaiting_approval rejected');
    expect(await readdir(`${lab.folder}/home`)).not.toContain('started');
  });

  test('of a composition is never loaded to look at its containers', async () => {
    const socket = await lab.start('docker');
    const label = 'com.docker.compose.project';
    const labels = ['--label', `${label}=shop`, '--label', `${label}.working_dir=/home/tester/started`];
    execFileSync('docker', ['-H', `unix://${socket}`, 'create', ...labels, 'busybox']);
    for (const folder of ['started', 'cloned', '.docker/cli-plugins'])
      await mkdir(`${lab.folder}/home/${folder}`, { recursive: true });
    // The lab's docker has no "compose" of its own.
    const compose = `#!/bin/sh
      [ "$1" = docker-cli-plugin-metadata ] && echo '{"SchemaVersion":"0.1.0","Vendor":"Lab"}' || echo "$PWD $@"`;
    await writeFile(`${lab.folder}/home/.docker/cli-plugins/docker-compose`, compose, { mode: 0o755 });
    const commands = [
      'cd ~/started && docker compose ps -a && docker compose ls',
      'cd ~/cloned && docker compose logs',
      'cd ~/started && timeout 9 docker compose ps',
      'cd ~/started && docker compose -f other.yml ps',
    ];
    const answers = commands.map((command) => runs(command));
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'Done.' });
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    chat.decide = () => 'reject';
    await chat.say('Go');
    expect(Object.values(chat.runs())).toEqual([
      'running succeeded',
      'running failed',
      'awaiting_approval rejected',
      'awaiting_approval rejected',
    ]);
    const output = chat.executions()[0]?.result?.output;
    expect(output).toBe('/ compose -p shop ps -a\n/ compose -p none ls\n');
  });

  test('a secret that the model does not see stays in its file', async () => {
    const file = `${lab.folder}/home/shop.conf`;
    const token = 'ghp_a1B2c3D4e5F6g7H8i9J0k1L2';
    await writeFile(file, `color = red\ntoken = ${token}\n`);
    execFileSync('chown', ['4242:4242', file]);
    // To a Mac the two names are one anyway.
    execFileSync('ln', [file, `${lab.folder}/home/Shop.conf`]);
    const path = 'shop.conf';
    const seen = 'color = blue\ntoken = [hidden by Velmora: token]\n';
    const answers = [
      uses('file_read', { path }),
      runs('cat shop.conf'),
      uses('file_write', { path, content: seen }),
      runs(`printf '${seen}' > shop.conf`),
      uses('file_write', { path, content: 'color = blue\n' }),
      uses('file_edit', { path, oldText: 'red', newText: 'blue' }),
      uses('file_write', { path: '/proc/self/environ', content: '' }),
      ...Array.from({ length: 25 }, (_, at) =>
        at % 8 === 7
          ? uses('file_edit', { path, oldText: 'color', newText: 'color' })
          : uses('file_edit', { path: at % 2 ? path : 'Shop.conf', oldText: `token = ${at}`, newText: 'x' }),
      ),
    ];
    const agent = await startLabAgent(() => answers.shift() ?? { text: 'Done.' });
    onTestFinished(() => agent.close());
    const chat = await agent.start({ terminal: await agent.openTerminal(port) });
    await chat.send({
      type: 'prompt',
      text: 'Make it blue',
      model: 'model-1',
      clientMessageId: 'message',
      recentOutput: `$ cat shop.conf\ntoken = ${token}`,
    });
    await chat.idle();
    const states = chat.executions().map(({ state }) => state);
    expect(states.slice(0, 7)).toEqual([
      ...['succeeded', 'succeeded', 'failed', 'failed', 'failed', 'succeeded', 'failed'],
    ]);
    expect(chat.executions()[6]?.result?.output).toContain('no plain file');
    // Nobody is asked for a guess that is wrong.
    expect(chat.executions().at(-1)?.result?.output).toContain('12 tries have not changed');
    expect(await readFile(file, 'utf8')).toBe(`color = blue\ntoken = ${token}\n`);
    expect(agent.service.requests.at(-1)?.text).toContain('token = [hidden by Velmora: token]');
    expect(agent.service.requests.map(({ text }) => text).join()).not.toContain(token);
  });
});
