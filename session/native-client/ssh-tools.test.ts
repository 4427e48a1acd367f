/*
 * Checks that the tools return what the engine answered, and what they make of malformed answers.
 * The first group runs where the lab works: a proxy around a real engine keeps the raw answer in
 * `answer`, and the parsed result is compared with it. The table at the end needs no server and
 * installs a module with a single method instead. Both go through `useModule`, which replaces the
 * platform for the tests that follow.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import type { PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#modules/velmora-ssh/lab-session.ts';
import { installPlatform } from '#platform/platform.ts';
import { sshTools, subscribePortForwards } from './ssh-tools.ts';

/**
 * The lookup ignores the name it is asked for. The cast is needed because the rest of the platform
 * is left out.
 */
const useModule = (module: object | null) =>
  installPlatform({ modules: { find: () => module } } as unknown as Platform);

describe.runIf(labWorksHere)('on a real server', () => {
  const { engine, open } = createLabEngine();
  let lab: Lab;
  let id: string;
  // Each recorded call overwrites it, so it has to be read before the next one is made.
  let answer: unknown;

  beforeAll(async () => {
    lab = await openLab();
    id = await open(await lab.start('sshd'));
    // `listen` is passed through unchanged, as it returns its `Unlisten` at once and an async
    // wrapper would turn that into a promise.
    const listening = new Proxy(engine, {
      get: (module, name: keyof typeof engine) =>
        name === 'listen'
          ? module.listen
          : async (...args: never[]) => {
              answer = await (module[name] as (...args: never[]) => unknown)(...args);
              return answer;
            },
    });
    useModule(listening);
  });
  afterAll(async () => {
    await engine.close();
    // The lab is undefined when opening it has failed, and cleaning up must not hide that error.
    await lab?.close();
  });

  test.each<[string, () => Promise<unknown>]>([
    ['tmux', () => sshTools.listTmuxSessions(id)],
    ['processes', () => sshTools.getProcessOverview(id, 'cpu', 'desc', '')],
    ['Docker', () => sshTools.getDockerOverview(id)],
    ['systemd', () => sshTools.getSystemdOverview(id)],
    ['files', () => sshTools.listSFTPDirectory(id, '/etc')],
    [
      'a proxy',
      () => sshTools.startPortForward(id, { mode: 'dynamic', listenPort: 0, proxyProtocol: 'http' }),
    ],
    ['forwards', () => sshTools.listPortForwards()],
  ])('the whole answer about %s arrives', async (name, ask) => {
    // Gives the list something to parse. It has to come before `ask`, whose answer must be the
    // last one recorded.
    if (name === 'tmux') await sshTools.createTmuxSession(id, 'work');
    const read = await ask();
    // The strict comparison also notices a field that the parser dropped, or added as undefined.
    expect(read).toStrictEqual(JSON.parse(answer as string));
  });

  test('a forward tells of its end', async () => {
    const heard: PortForwardRuntime[] = [];
    // Subscribed before the start, so that no event of this forward is missed.
    const unlisten = subscribePortForwards((forward) => heard.push(forward));
    const { forwardId } = await sshTools.startPortForward(id, {
      mode: 'local',
      listenPort: 0,
      targetHost: 'localhost',
      targetPort: 22,
    });
    await sshTools.stopPortForward(forwardId);
    // The event may come after the stop has returned, so this waits for the newest one. The target
    // host in it shows that the last event still carries the whole forward.
    await vi.waitFor(() =>
      expect(heard.at(-1)).toMatchObject({ forwardId, status: 'stopped', targetHost: 'localhost' }),
    );
    unlisten();
  });
});

// A string in the third column is the error expected, an object the repaired answer. In the mixed
// tmux list the session with the name 5 is dropped, while the other keeps its place with -2
// windows turned into 0 and its empty group left out. A broken directory entry, in contrast,
// becomes a blank one.
test.each<[keyof typeof sshTools, unknown, unknown]>([
  ['listTmuxSessions', { available: 'yes', sessions: [] }, 'Native tmux response is invalid.'],
  ['getProcessOverview', null, 'Native process overview response is invalid.'],
  ['getDockerOverview', { images: [] }, 'Native Docker overview response is invalid.'],
  ['listPortForwards', [{ sessionId: 's' }], 'Native port-forward list response is invalid.'],
  [
    'listTmuxSessions',
    {
      available: true,
      sessions: [
        { id: '1', name: 5 },
        { id: '2', name: 'a', windows: -2, group: '' },
      ],
    },
    {
      available: true,
      sessions: [{ id: '2', name: 'a', windows: 0, attached: false, attachedClients: 0, createdAt: 0 }],
    },
  ],
  [
    'listSFTPDirectory',
    { path: '/', entries: [5] },
    {
      path: '/',
      entries: [{ name: '', path: '', size: 0, mode: '', modTime: 0, isDir: false, isSymlink: false }],
    },
  ],
])('%s survives %j', async (name, answer, expected) => {
  // Failures of operations with a label are logged as errors, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useModule({ [name]: async () => JSON.stringify(answer) });
  const result = (sshTools[name] as () => Promise<unknown>)();
  if (typeof expected === 'string') await expect(result).rejects.toThrow(expected);
  else expect(await result).toStrictEqual(expected);
});
