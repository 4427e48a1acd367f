import type { AuthContext, KeyboardAuthContext } from 'ssh2';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { createLabEngine, type HostConfig, labHost } from '#lab/lab-engine.ts';
import { askFor, startScriptedServer } from '#lab/scripted-server.ts';

const { engine, events, hostKey, open } = createLabEngine();
afterAll(() => engine.close());

// The seed and one of the codes of RFC 6238's own test.
const seed = 'GEZD GNBV GY3T QOJQ GEZD GNBV GY3T QOJQ';
const secondsOfCode = 1_111_111_109;
const code = '081804';
const otp: Partial<HostConfig> = { otpEnabled: true, otpSecret: seed };

type Questions = [question: string, answer: string][];

test.each<[string, Questions, Partial<HostConfig>, string[] | null, string]>([
  ['the stored password', [['Password: ', 'pw-1']], {}, null, 'connected'],
  ['a wrong stored password', [['Password: ', 'other']], {}, null, 'ssh_auth_failed'],
  [
    'password and code',
    [
      ['Password: ', 'pw-1'],
      ['Verification code: ', code],
    ],
    otp,
    null,
    'connected',
  ],
  [
    'the word "password" in the question for the code',
    [['One-time password (OATH): ', code]],
    otp,
    null,
    'connected',
  ],
  ['a question named by the user', [['Zahl? ', code]], { ...otp, otpPrompt: 'zahl' }, null, 'connected'],
  ['the user, who thinks of a new password', [['New password: ', 'pw-2']], {}, ['pw-2'], 'connected'],
  ['a refused code', [['Verification code: ', '1']], otp, null, 'ssh_keyboard_interactive_failed'],
  ['more than the code answers', [['Your pet? ', 'Tom']], otp, null, 'ssh_keyboard_interactive_required'],
  ['the user, who types it right the second time', [['Your pet? ', 'Tom']], {}, ['Tim', 'Tom'], 'connected'],
  [
    'the stored password and the user, who mistypes the code once',
    [
      ['Password: ', 'pw-1'],
      ['Verification code: ', '42'],
    ],
    {},
    ['24', '42'],
    'connected',
  ],
  [
    'the user, who never knows',
    [['Your pet? ', 'Tom']],
    {},
    ['a', 'b', 'c'],
    'ssh_keyboard_interactive_failed',
  ],
  ['nobody', [['Your pet? ', 'Tom']], { connectionRequestId: '' }, null, 'ssh_keyboard_interactive_required'],
])('questions are answered by %s', async (_, questions, changes, typed, outcome) => {
  vi.useFakeTimers({ toFake: ['Date'], now: secondsOfCode * 1000 });
  const server = await startScriptedServer({ judge: askFor(questions) });
  const unlisten = engine.listen('onChallenge', (event) => {
    if (event.type !== 'keyboardInteractive') return;
    expect(event).toMatchObject({
      requestId: 'session:1',
      payload: {
        questions: [questions.at(-1)?.[0]],
        echos: [false],
        server: { username: 'tester', host: '127.0.0.1', port: server.port },
      },
    });
    engine.respondToChallenge(event.challengeId, [typed?.shift() ?? 'unexpected question']);
  });
  const result = await engine.connect(
    labHost(server.port, { knownHostPublicKey: await hostKey(server.port), ...changes }),
  );
  expect(result.ok ? 'connected' : result.error.code).toBe(outcome);
  expect(typed ?? []).toEqual([]);
  unlisten();
  server.close();
  vi.useRealTimers();
});

test('a one-time password is sent once, whichever session logs in', async () => {
  const justBefore = Math.ceil(secondsOfCode / 30) * 30_000 - 100;
  vi.useFakeTimers({ toFake: ['Date'], now: justBefore });
  onTestFinished(() => void vi.useRealTimers());
  const given: string[] = [];
  const server = await startScriptedServer({
    judge(login) {
      if (login.method !== 'keyboard-interactive') return login.reject(['keyboard-interactive']);
      const prompts = [{ prompt: 'Verification code: ', echo: false }];
      (login as KeyboardAuthContext).prompt(prompts, ([answer = '']) => {
        given.push(answer);
        login.accept();
      });
    },
  });
  const config = labHost(server.port, { knownHostPublicKey: await hostKey(server.port), ...otp });
  const { promise: waiting, resolve: isWaiting } = Promise.withResolvers<void>();
  const unlisten = engine.listen('onChallenge', (event) => {
    if (event.type === 'codeWait' && event.payload.seconds === 10) isWaiting();
  });
  expect(await engine.connect(config)).toMatchObject({ ok: true });
  const second = engine.connect({ ...config, hostId: 'the same server', timeoutSec: 1 });
  await waiting;
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(given).toEqual([code]);
  vi.setSystemTime(justBefore + 100);
  expect(await second).toMatchObject({ ok: true });
  expect(new Set(given).size).toBe(2);
  unlisten();
  server.close();
});

test('the user hears that his answer was wrong from a server that just asks again', async () => {
  const prompts = [{ prompt: 'Code: ', echo: false }];
  const server = await startScriptedServer({
    judge(login) {
      if (login.method !== 'keyboard-interactive') return login.reject(['keyboard-interactive']);
      const ask = (then: () => void) => (login as KeyboardAuthContext).prompt(prompts, then);
      ask(() => ask(() => login.accept()));
    },
  });
  const asked: boolean[] = [];
  const unlisten = engine.listen('onChallenge', (event) => {
    if (event.type !== 'keyboardInteractive') return;
    asked.push(event.payload.afterRefusal);
    engine.respondToChallenge(event.challengeId, ['1']);
  });
  await engine.connect(labHost(server.port, { knownHostPublicKey: await hostKey(server.port) }));
  expect(asked).toEqual([false, true]);
  unlisten();
  server.close();
});

test('the user hears each time that his answer was refused, whatever is asked next', async () => {
  const server = await startScriptedServer({
    judge: askFor([
      ['Password: ', 'pw-1'],
      ['Verification code: ', '42'],
    ]),
  });
  const typed = ['1', '2', 'pw-1', '42'];
  const asked: [question: string | undefined, afterRefusal: boolean][] = [];
  const unlisten = engine.listen('onChallenge', (event) => {
    if (event.type !== 'keyboardInteractive') return;
    asked.push([event.payload.questions[0], event.payload.afterRefusal]);
    engine.respondToChallenge(event.challengeId, [typed.shift() ?? '']);
  });
  const result = await engine.connect(
    labHost(server.port, { knownHostPublicKey: await hostKey(server.port) }),
  );
  expect(result.ok).toBe(true);
  expect(asked).toEqual([
    ['Verification code: ', false],
    ['Verification code: ', true],
    ['Password: ', true],
    ['Verification code: ', false],
  ]);
  unlisten();
  server.close();
});

test('the time-out stands still while the user thinks, until he cancels or the server hangs up', async () => {
  const server = await startScriptedServer({ judge: askFor([['Your pet? ', 'Tom']]) });
  const knownHostPublicKey = await hostKey(server.port);
  // Only as much time passes as the test says.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const connect = () => engine.connect(labHost(server.port, { knownHostPublicKey, timeoutSec: 2 }));
  const challenge = () =>
    new Promise<string>((resolve) => {
      const unlisten = engine.listen('onChallenge', (event) => {
        unlisten();
        if (event.type === 'keyboardInteractive') resolve(event.challengeId);
      });
    });

  let asked = challenge();
  let connecting = connect();
  const first = await asked;
  await vi.advanceTimersByTimeAsync(60_000);
  await expect(engine.respondToChallenge(first, ['one', 'too many'])).rejects.toThrow();
  await engine.respondToChallenge(first, ['Tom']);
  expect((await connecting).ok).toBe(true);

  asked = challenge();
  connecting = connect();
  const second = await asked;
  await engine.cancelChallenge(second);
  expect(await connecting).toMatchObject({ ok: false, error: { message: 'cancelled' } });
  await expect(engine.respondToChallenge(second, ['Tom'])).rejects.toThrow();

  asked = challenge();
  connecting = connect();
  const third = await asked;
  server.close();
  expect(await connecting).toMatchObject({ ok: false, error: { code: 'ssh_connect_failed' } });
  await expect(engine.respondToChallenge(third, ['Tom'])).rejects.toThrow();
});

test('what a server says in place of a question is shown', async () => {
  const server = await startScriptedServer({
    judge(login) {
      if (login.method !== 'keyboard-interactive') login.reject(['keyboard-interactive']);
      else login.prompt([], 'Notice', 'Your password ends in three days.', () => login.accept());
    },
  });
  await open(server.port);
  const message = 'Notice\nYour password ends in three days.';
  expect(events).toContainEqual({
    name: 'onChallenge',
    event: expect.objectContaining({ type: 'banner', payload: expect.objectContaining({ message }) }),
  });
  server.close();
});

test.each([
  ['with a link gives the time to open it', 'Log in at https://example.org/a1', 'connected'],
  ['leaves the time-out as it is', 'Authorised users only.', 'ETIMEDOUT'],
])('a banner %s', async (_, banner, outcome) => {
  const login = Promise.withResolvers<AuthContext>();
  const server = await startScriptedServer({ judge: login.resolve, banner: `\x1b[1;31m${banner}\x1b[0m` });
  const knownHostPublicKey = await hostKey(server.port);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const shown = new Promise<void>((resolve) => {
    onTestFinished(engine.listen('onChallenge', () => resolve()));
  });
  const connecting = engine.connect(labHost(server.port, { knownHostPublicKey, timeoutSec: 2 }));
  await shown;
  await vi.advanceTimersByTimeAsync(2500);
  (await login.promise).accept();
  const result = await connecting;
  expect(result.ok ? 'connected' : result.error.code).toBe(outcome);
  const { port } = server;
  const payload = {
    message: `${banner}\r\n`,
    server: { hostId: `host-${port}`, username: 'tester', host: '127.0.0.1', port },
  };
  expect(events).toContainEqual({
    name: 'onChallenge',
    event: { type: 'banner', requestId: 'session:1', payload },
  });
  server.close();
});
