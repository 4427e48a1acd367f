import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';

const { engine, open, shows } = createLabEngine();

describe.skipIf(!labWorksHere)('docker', () => {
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

  /** Runs a line in the terminal. */
  const run = async (line: string) => {
    const mark = String(Math.random()).slice(2);
    await engine.write(id, `${line}; echo "${mark}"'!'\n`);
    await shows(id, new RegExp(`^${mark}!`, 'm'));
  };
  const overview = () => engine.getDockerOverview(id);

  /** A refusal by Docker itself, whose words aren't ours. */
  const said = (words: string) => ({
    message: 'The command failed.',
    details: { message: expect.stringContaining(words) },
  });

  /** Docker also takes the beginning of an id for a name: those here hold letters that no id has. */
  const stateOf = (name: string) =>
    engine.dockerInspectResource(id, 'container', name).then(
      (container) => (container as { State: { Status: string } }).State.Status,
      () => 'gone',
    );

  const replaceDocker = (script: string) => {
    const folder = `${lab.folder}/home/bin`;
    mkdirSync(folder, { recursive: true });
    writeFileSync(`${folder}/docker`, `#!/bin/sh\n${script}`, { mode: 0o755 });
    const bashrc = `${lab.folder}/home/.bashrc`;
    writeFileSync(bashrc, `PATH=$HOME/bin:$PATH\n${existsSync(bashrc) ? readFileSync(bashrc, 'utf8') : ''}`);
  };

  test('says why it can not be used, until it can', async () => {
    expect(await overview()).toMatchObject({
      status: {
        installed: true,
        available: false,
        errorCode: 'unavailable',
        message: expect.stringContaining('daemon running'),
      },
      containers: [],
    });
    replaceDocker('echo podman version 4.3.1');
    expect((await overview()).status).toMatchObject({ installed: false, errorCode: 'not_installed' });
    rmSync(`${lab.folder}/home/bin/docker`);
    const socket = await lab.start('docker');
    chmodSync(socket, 0o600);
    expect((await overview()).status).toMatchObject({ available: false, errorCode: 'permission_denied' });
    await expect(engine.dockerPruneImages(id, true)).rejects.toMatchObject(said('permission denied'));
    // It says nothing of the project's containers.
    const restart = engine.dockerComposeAction(id, 'shop', '', 'restart');
    await expect(restart).rejects.not.toMatchObject(said('no containers'));
    chmodSync(socket, 0o666);
    expect((await overview()).status).toMatchObject({
      available: true,
      composeAvailable: false,
      message: '',
    });
  });

  test('shows and changes projects, also without Compose', async () => {
    const service = (project: string, name: string) =>
      `--label com.docker.compose.project=${project} --label com.docker.compose.service=${name}`;
    const sleeper = "busybox sh -c 'trap exit TERM; sleep 9999 & wait'";
    await run(`docker run -d --name web ${service('shop', 'web')} -v data:/data ${sleeper}`);
    await run(`docker create --name base ${service('shop', 'db')} ${sleeper}`);
    await run(
      `docker create --name migration ${service('shop', 'db')} --label com.docker.compose.oneoff=True busybox`,
    );
    await run('docker tag busybox other:1; docker volume create idle');

    const found = await overview();
    expect(found).toMatchObject({
      composeProjects: [
        {
          name: 'shop',
          status: 'partial',
          runningCount: 1,
          totalCount: 2,
          services: [
            { name: 'db', status: 'exited', containers: [{ name: 'base', state: 'created' }] },
            { name: 'web', status: 'running' },
          ],
        },
      ],
      standaloneContainers: [{ name: 'migration' }],
      containers: [
        { name: 'base' },
        { name: 'migration' },
        { name: 'web', status: expect.stringMatching(/^Up/), composeProject: 'shop' },
      ],
      images: [
        { repository: 'localhost/busybox', usedBy: ['base', 'migration', 'web'] },
        { id: expect.stringMatching(/^other:1 sha256:/) },
      ],
      volumes: [
        { name: 'data', inUse: true },
        { name: 'idle', inUse: false },
      ],
    });

    const actions: [string, 'start' | 'stop' | 'restart' | 'remove', string[]][] = [
      ['', 'start', ['running', 'running', 'created']],
      ['web', 'stop', ['exited', 'running', 'created']],
      ['', 'restart', ['running', 'running', 'created']],
      ['', 'remove', ['gone', 'gone', 'created']],
    ];
    for (const [name, action, expected] of actions) {
      await engine.dockerComposeAction(id, 'shop', name, action);
      expect(await Promise.all(['web', 'base', 'migration'].map(stateOf))).toEqual(expected);
    }
    expect((await overview()).volumes).toHaveLength(2);
    await expect(engine.dockerComposeAction(id, 'shop', '', 'start')).rejects.toMatchObject(
      said('no containers'),
    );
  });

  test('leaves projects to Compose where there is one', async () => {
    await run(
      'docker create --name a --label com.docker.compose.project=p --label com.docker.compose.service=s busybox',
    );
    const folder = `${lab.folder}/home/.docker/cli-plugins`;
    mkdirSync(folder, { recursive: true });
    writeFileSync(
      `${folder}/docker-compose`,
      `#!/bin/sh
case "$*" in
  docker-cli-plugin-metadata) echo '{"SchemaVersion":"0.1.0","Vendor":"x","Version":"v2.30.1"}';;
  *version*) echo 2.30.1;;
  *) echo "$PWD $*" >>~/composed; [ "$3" != restart ] || { echo "service broken: canceled" >&2; exit 1; };;
esac`,
      { mode: 0o755 },
    );
    expect((await overview()).status).toMatchObject({ composeAvailable: true, composeVersion: '2.30.1' });
    await engine.dockerComposeAction(id, 'p', 's', 'stop');
    await engine.dockerComposeAction(id, 'p', '', 'remove');
    expect(readFileSync(`${lab.folder}/home/composed`, 'utf8')).toBe(
      '/ compose --project-name=p stop -- s\n/ compose --project-name=p down\n',
    );
    await expect(engine.dockerComposeAction(id, 'p', '', 'restart')).rejects.toMatchObject(
      said('service broken: canceled'),
    );
  });

  test('changes, shows and removes single things', async () => {
    await run('docker run -d --name one busybox sleep 99; docker network create inner');
    const [one] = (await overview()).containers.filter(({ name }) => name === 'one');
    const container = one?.id as string;
    expect(await engine.dockerInspectResource(id, 'container', container)).toMatchObject({
      Id: container,
      State: { Running: true },
    });
    await expect(engine.dockerRemoveResource(id, 'container', container, false)).rejects.toMatchObject(
      said('running'),
    );
    const other = (await overview()).images.find(({ repository }) => /other$/.test(repository));
    const former = `${other?.id}`.replace(/\w{4}$/, 'ffff');
    await expect(engine.dockerRemoveResource(id, 'image', former, true)).rejects.toMatchObject(
      said('No such image'),
    );
    expect(await engine.dockerInspectResource(id, 'image', `${other?.id}`)).toHaveProperty('Id');
    await engine.dockerRemoveResource(id, 'image', `${other?.id}`, true);
    const [image] = (await overview()).images;
    expect(image?.id).toMatch(/^sha256:/);
    await expect(engine.dockerRemoveResource(id, 'image', image?.id as string, true)).rejects.toMatchObject(
      said('in use'),
    );
    expect(await stateOf('one')).toBe('running');
    await engine.dockerRemoveResource(id, 'container', container, true);
    await engine.dockerRemoveResource(id, 'volume', 'idle', true);
    await engine.dockerRemoveResource(id, 'network', 'inner', true);
    const left = await overview();
    expect(left.images).toMatchObject([{ repository: 'localhost/busybox' }]);
    expect(left.volumes).toMatchObject([{ name: 'data' }]);
    expect(left.networks).toHaveLength(1);
    await run(
      'docker rm $(docker ps -aq); docker create --name user busybox; tar -cT /dev/null | docker import - spare >/dev/null',
    );
    await engine.dockerPruneImages(id, false);
    expect((await overview()).images).toHaveLength(2);
    // Before its version 5, the lab's engine knows that request and refuses it; Docker doesn't.
    const refusal = await engine.dockerPruneImages(id, true).catch((reason) => reason);
    if (refusal) expect(refusal).toMatchObject(said('"dangling" filter'));
    else expect((await overview()).images).toMatchObject([{ repository: 'localhost/busybox' }]);
    await run('docker rm user');
  });

  test('a poll asks little, and misses no change of a container', async () => {
    await run('docker run -d --name busy busybox sleep 99; docker create --name idle busybox');
    replaceDocker('echo "$1 $2" >>~/asked\nPATH=/usr/local/bin:/usr/bin exec docker "$@"');
    const look = async (isPoll: boolean) => {
      rmSync(`${lab.folder}/home/asked`, { force: true });
      const { containers } = await engine.getDockerOverview(id, isPoll);
      const asked = readFileSync(`${lab.folder}/home/asked`, 'utf8').trim().split('\n');
      return { states: containers.map(({ name, state }) => `${name} ${state}`), asked };
    };
    expect((await look(false)).asked.length).toBeGreaterThan(5);
    expect(await look(true)).toEqual({ states: ['busy running', 'idle created'], asked: ['ps --all'] });
    await run('docker stop -t 0 busy');
    const stopped = { states: ['busy exited', 'idle created'], asked: ['ps --all', 'container inspect'] };
    expect(await look(true)).toEqual(stopped);
    // Its status tells another time by now, which is no change.
    await run('sleep 1');
    expect(await look(true)).toEqual({ ...stopped, asked: ['ps --all'] });
    await run('docker rm busy');
    expect((await look(true)).states).toEqual(['idle created']);
    await run('docker rm idle');
  });

  test.each(['$(touch x)', '`touch x`', "'; touch x; '", 'a\ntouch x', '--help', '" && touch x "'])(
    'takes %j for nothing but a name',
    async (name) => {
      const calls = await Promise.allSettled([
        engine.dockerContainerAction(id, name, 'start'),
        engine.dockerContainerAction(id, name, 'stop'),
        engine.dockerComposeAction(id, name, name, 'stop'),
        engine.dockerRemoveResource(id, 'image', name, false),
        engine.dockerInspectResource(id, 'volume', name),
      ]);
      expect(calls.map(({ status }) => status)).toEqual(calls.map(() => 'rejected'));
      expect(existsSync(`${lab.folder}/home/x`)).toBe(false);
    },
  );
});
