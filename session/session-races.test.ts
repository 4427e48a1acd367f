import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ModuleRegistry } from '#contract/platform.ts';
import type { SSHHostConnection } from '#contract/ssh/connection.ts';
import type { ConnectError, ConnectResult, SessionEvents } from '#contract/ssh/session.ts';
import type { HostInput } from '#core/hosts/host.ts';
import { deleteHost, saveHost } from '#core/hosts/host-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { createEventChannels } from '#modules/velmora-ssh/event-channels.ts';
import { NativeSSHClient } from './engine-client/ssh-client.ts';
import { isOpen, leftBehind, type ManagedSSHSession } from './managed-session.ts';
import { createSessionManager } from './session-manager.ts';

let data: TestDatabase;
const events = createEventChannels<SessionEvents>();
/** The module's part: each call waits until the test answers it. */
const module = {
  listen: events.listen,
  connect: vi.fn<(config: SSHHostConnection & { connectionRequestId: string }) => Promise<ConnectResult>>(),
  disconnect: vi.fn(async () => {}),
  cancelChallenge: vi.fn(async () => {}),
  respondToChallenge: vi.fn<() => Promise<void>>(),
  writeToScreen: vi.fn(async () => {}),
  forgetScreen: vi.fn(async () => {}),
  listAI: vi.fn(async () => []),
  detectOS: async () => '',
  attachTmuxSession: vi.fn<() => Promise<void>>(),
};
const manager = createSessionManager(new NativeSSHClient());

beforeAll(async () => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  data = await startTestDatabase(undefined, { modules: { find: () => module } as unknown as ModuleRegistry });
  await i18n.changeLanguage('en-US');
  const common = { address: '127.0.0.1', port: 22, authMode: 'manual', username: 'tester' } as const;
  await saveHost({ ...common, id: 'jump', name: 'jump', address: '127.0.0.2' });
  await saveHost({
    ...common,
    id: 'host',
    name: 'host',
    connectMode: 'jump',
    jumpHostIds: ['jump'],
    otpEnabled: true,
    otpSecret: 'GEZDGNBV',
  });
  await saveHost({
    ...common,
    id: 'telnet',
    name: 'telnet',
    protocol: 'telnet',
    connectMode: 'jump',
    jumpHostIds: ['jump'],
  });
});
beforeEach(() => {
  vi.clearAllMocks();
  module.connect.mockReset();
});
afterEach(() => Promise.all(manager.getSessionsSnapshot().map(({ id }) => manager.destroy(id))));
afterAll(() => data.remove());

const connected = (id: string): ConnectResult => ({ ok: true, session: { id } });
const refused = (code: ConnectError['code'], hostId: string) =>
  ({ ok: false, error: { code, message: '', details: { hostId, host: '', port: 22 } } }) as ConnectResult;

const questionOf = (hostId: string) => ({
  name: 'anna@elsewhere',
  instruction: '',
  questions: ['Code: '],
  echos: [false],
  server: { hostId, username: 'tester', host: '127.0.0.1', port: 22 },
  afterRefusal: false,
});

/** Waits for the nth attempt, and answers it when the test says so. */
async function heldAttempt(hostId = 'host') {
  const answer = Promise.withResolvers<ConnectResult>();
  module.connect.mockReturnValueOnce(answer.promise);
  const id = manager.openHostSession(hostId);
  await vi.waitFor(() => expect(module.connect).toHaveBeenCalledOnce());
  const requestId = module.connect.mock.lastCall?.[0].connectionRequestId ?? '';
  return { id, requestId, answer: answer.resolve };
}

test.each<[string, (id: string) => Promise<void>, status: string | undefined]>([
  ['destroyed', (id) => manager.destroy(id), undefined],
  ['connected anew', (id) => manager.retry(id), 'connected'],
])('what an attempt brings after the session was %s is sent back', async (_, change, status) => {
  const { id, requestId, answer } = await heldAttempt();
  module.connect.mockResolvedValueOnce(connected('newer'));
  await change(id);
  expect(module.disconnect).toHaveBeenCalledWith(id);
  const payload = questionOf('host');
  events.emit('onChallenge', { type: 'keyboardInteractive', requestId, challengeId: 'late', payload });
  expect(module.cancelChallenge).toHaveBeenCalledWith('late');
  answer(connected('older'));
  await vi.waitFor(() => expect(module.disconnect).toHaveBeenCalledWith('older'));
  expect(manager.getSession(id)?.status).toBe(status);
  expect(manager.getSession(id)?.pendingAuthentication ?? null).toBeNull();
  // The late connection has made a screen of its own.
  await vi.waitFor(() => expect(module.forgetScreen).toHaveBeenCalledTimes(status ? 0 : 2));
});

test.each([
  ['remote-exit', false],
  // Its user may have been elsewhere.
  ['turned-away', true],
] as const)(
  'a session that ends by "%s" before its connection is answered does not pass for connected',
  async (closeReason, isListed) => {
    const { id, answer } = await heldAttempt();
    const ended = { stream: 'status', data: 'Connection closed.', closeReason } as const;
    events.emit('onClose', { sessionId: 'short', ...ended });
    answer(connected('short'));
    await vi.waitFor(() => expect(manager.getSession(id)?.closeReason).toBe(closeReason));
    expect(isOpen(manager.getSession(id) as ManagedSSHSession)).toBe(isListed);
    expect(module.writeToScreen).toHaveBeenCalledWith(id, expect.stringContaining('Connection closed'));
  },
);

test('a terminal says that its connection was lost, why and when, and of one that never was says nothing', async () => {
  const { id, answer } = await heldAttempt();
  answer(connected('lost'));
  await vi.waitFor(() => expect(manager.getSession(id)?.status).toBe('connected'));
  const left = manager.getSession(id) as ManagedSSHSession;
  const loss = { data: 'connection closed', details: { message: 'going down' } };
  events.emit('onClose', { sessionId: 'lost', stream: 'status', ...loss, closeReason: 'transport-error' });
  const said = () => (module.writeToScreen.mock.lastCall as unknown[])[1];
  expect(said()).toMatch(/^\s*The connection has been lost\.\S*\s+going down\S*\s+\S*;moment:\d+\S*\s*$/);

  module.writeToScreen.mockClear();
  manager.takeUpSessions([{ ...left, id: 'new', connectedAt: null }].map(leftBehind));
  expect(module.writeToScreen).not.toHaveBeenCalled();
  manager.takeUpSessions([{ ...left, id: 'old' }].map(leftBehind));
  expect(said()).toMatch(/^\s*The connection has been lost\.\S*\s*$/);
});

test('a connection that is replaced while its terminal switches to a tmux workspace ends that', async () => {
  const { id, answer } = await heldAttempt();
  answer(connected('first'));
  await vi.waitFor(() => expect(manager.getSession(id)?.status).toBe('connected'));
  const held = Promise.withResolvers<void>();
  module.attachTmuxSession.mockReturnValueOnce(held.promise);
  const working = expect(manager.attachTmuxSession(id, { id: '$1', name: 'work' })).rejects.toThrow(
    'SSH session changed while switching tmux workspace.',
  );
  module.connect.mockResolvedValueOnce(connected('second'));
  await manager.retry(id);
  held.resolve();
  await working;
  expect(manager.getSession(id)?.target).toEqual({ kind: 'shell' });
});

test.each([
  ['host', { username: 'tester', password: null }],
  ['telnet', { protocol: 'telnet' }],
])(
  'what the user types goes to the server that asked on the way to "%s", and stays',
  async (hostId, rest) => {
    const { id, answer } = await heldAttempt(hostId);
    answer(refused('ssh_password_required', 'jump'));
    await vi.waitFor(() => expect(manager.getSession(id)?.pendingAuthentication?.type).toBe('password'));
    module.connect.mockResolvedValueOnce(connected('one')).mockResolvedValueOnce(connected('two'));
    const question = manager.getSession(id)?.pendingAuthentication?.id ?? '';
    await manager.submitPassword(id, question, ' ', 'pw');
    expect(module.connect).toHaveBeenCalledOnce();
    await manager.submitPassword(id, question, 'other', 'pw');
    await manager.retry(id);
    for (const [config] of module.connect.mock.calls.slice(1)) {
      expect(config).toMatchObject(rest);
      expect(config.jumpHosts).toMatchObject([{ username: 'other', password: 'pw' }]);
    }
  },
);

/** Opens a host of its own, whose server asks for the password, and types it. */
async function typedPassword(result: ConnectResult) {
  const saved = { name: '', address: '127.0.0.1', port: 22, authMode: 'manual', username: 'anna' } as const;
  const host = await saveHost(saved);
  const { id, answer } = await heldAttempt(host.id);
  answer(refused('ssh_password_required', host.id));
  await vi.waitFor(() => expect(manager.getSession(id)?.pendingAuthentication?.type).toBe('password'));
  module.connect.mockResolvedValueOnce(result);
  const question = manager.getSession(id)?.pendingAuthentication?.id ?? '';
  await manager.submitPassword(id, question, 'bert', 'typed');
  expect(module.connect.mock.lastCall?.[0]).toMatchObject({ username: 'bert', password: 'typed' });
  module.connect.mockClear();
  return { id, change: (changes: Partial<HostInput>) => saveHost({ ...saved, id: host.id, ...changes }) };
}
const loggedIn = () => typedPassword(connected('typed'));

test.each<Partial<HostInput>>([
  { password: 'new' },
  { username: 'carl' },
  { otpEnabled: true, otpSecret: 'GEZDGNBV' },
])('what was typed makes way for what is saved later: %j', async (changes) => {
  const { id, change } = await loggedIn();
  await change(changes);
  module.connect.mockResolvedValueOnce(connected('saved'));
  await manager.retry(id);
  const { password = null, username = 'anna' } = changes;
  expect(module.connect.mock.lastCall?.[0]).toMatchObject({ username, password });
});

test.each<Partial<HostInput>>([
  { port: 2222 },
  { address: '127.0.0.3', password: 'new' },
  { connectMode: 'jump', jumpHostIds: ['jump'] },
])('a session waits for its user when its host has moved: %j', async (changes) => {
  const { id, change } = await loggedIn();
  await change(changes);
  await manager.retry(id);
  expect(module.connect).not.toHaveBeenCalled();
  expect(manager.getSession(id)).toMatchObject({
    status: 'disconnected',
    closeReason: 'moved',
    error: expect.stringContaining('another server'),
  });
  module.connect.mockResolvedValueOnce(connected('moved'));
  await manager.retry(id, { followsHost: true });
  const { password = null } = changes;
  expect(module.connect.mock.lastCall?.[0]).toMatchObject({ username: 'anna', password });
  expect(manager.getSession(id)).toMatchObject({ status: 'connected', error: null });
});

test('a first attempt goes along at once where its user leads the host, but not with what was typed', async () => {
  const { id, change } = await typedPassword(refused('ssh_password_required', ''));
  await change({ port: 2222 });
  const states = new Set<string | undefined>();
  manager.subscribeStore(() => states.add(manager.getSession(id)?.status));
  module.connect.mockResolvedValueOnce(connected('moved'));
  await manager.resume(id, { followsHost: true });
  expect(module.connect.mock.lastCall?.[0]).toMatchObject({ port: 2222, username: 'anna', password: null });
  expect([...states]).toEqual(['connecting', 'connected']);
});

test('a saved password that the server has refused is not sent again, what its user types is', async () => {
  await saveHost({
    id: 'stale',
    name: 'Stale',
    address: '127.0.0.3',
    port: 22,
    authMode: 'manual',
    username: 'tester',
    password: 'old',
  });
  const open = () => manager.openHostSession('stale', { protocol: 'ssh' });
  const asks = (id: string) =>
    vi.waitFor(() => {
      const { pendingAuthentication: question, error } = manager.getSession(id) ?? {};
      expect(error).toMatch(/^“Stale” doesn't accept the saved password.[^\n]*$/);
      expect(question).toMatchObject({
        retry: false,
        refusal: {
          code: 'saved_password_refused',
          details: { place: { kind: 'host', id: 'stale', name: 'Stale' } },
        },
      });
      return question?.id ?? '';
    });
  module.connect.mockResolvedValueOnce(refused('ssh_auth_failed', 'stale'));
  await asks(open());
  const second = open();
  const question = await asks(second);
  expect(module.connect).toHaveBeenCalledTimes(1);

  module.connect.mockResolvedValue(connected('typed'));
  await manager.submitPassword(second, question, 'tester', 'old');
  expect(manager.getSession(second)?.status).toBe('connected');
  const third = open();
  await vi.waitFor(() => expect(manager.getSession(third)?.status).toBe('connected'));

  // Whoever has put the server right instead has the saved one tried again.
  module.connect.mockResolvedValueOnce(refused('ssh_auth_failed', 'stale'));
  const fourth = open();
  await asks(fourth);
  await manager.decline(fourth);
  const fifth = open();
  await vi.waitFor(() => expect(manager.getSession(fifth)?.status).toBe('connected'));
});

test.each([
  ['of a lost terminal leaves what it has shown', 'declined'],
  ['at a first connection leaves nothing', undefined],
])('an attempt that the user declines %s', async (_, closeReason) => {
  const { id, answer } = await heldAttempt();
  if (closeReason) {
    module.connect.mockReturnValueOnce(new Promise(() => {}));
    answer(connected('lost'));
    await vi.waitFor(() => expect(manager.getSession(id)?.status).toBe('connected'));
    const lost = { stream: 'status', data: 'Connection lost.', closeReason: 'transport-error' } as const;
    events.emit('onClose', { sessionId: 'lost', ...lost });
    void manager.retry(id);
    await vi.waitFor(() => expect(module.connect).toHaveBeenCalledTimes(2));
  }
  await ask(id, 'host', null);
  await manager.decline(id);
  expect(module.cancelChallenge).toHaveBeenCalledWith('c');
  expect(manager.getSession(id)?.closeReason).toBe(closeReason);
  expect(module.forgetScreen).toHaveBeenCalledTimes(closeReason ? 0 : 1);
});

test('the reason of a failure is told in the language that its user chooses later', async () => {
  const { id, answer } = await heldAttempt();
  const error = { code: 'ssh_connect_failed', message: 'connect ECONNREFUSED 127.0.0.1:22' };
  answer({ ok: false, error } as ConnectResult);
  await vi.waitFor(() => expect(manager.getSession(id)?.status).toBe('failed'));
  const reason = () => manager.getSession(id)?.error;
  const english = reason();
  await i18n.changeLanguage('zh-CN');
  const chinese = reason();
  await i18n.changeLanguage('en-US');
  expect(chinese).toMatch(/\p{sc=Han}/u);
  expect(reason()).toBe(english);
});

test('a command that found another program is told, but not again when its terminal comes back', async () => {
  const { id } = await loggedIn();
  events.emit('onCommandLeft', { sessionId: 'typed', command: 'cd app' });
  expect(manager.getSession(id)?.untypedCommand).toBe('cd app');
  module.connect.mockResolvedValueOnce(connected('back'));
  await manager.retry(id);
  events.emit('onCommandLeft', { sessionId: 'back', command: 'cd app' });
  expect(manager.getSession(id)).toMatchObject({ nativeSessionId: 'back', untypedCommand: null });
});

test('a lost terminal whose host was deleted waits for no other attempt', async () => {
  const { id } = await loggedIn();
  await deleteHost(manager.getSession(id)?.hostId ?? '');
  await manager.retry(id);
  const { status, closeReason, error } = manager.getSession(id) ?? {};
  expect([status, closeReason, error]).toEqual([
    'disconnected',
    'host-deleted',
    expect.stringContaining('does not exist'),
  ]);
});

test('who opens a host again is asked again only where nothing else is saved by now', async () => {
  const { id, change } = await loggedIn();
  module.connect.mockResolvedValueOnce(refused('ssh_auth_failed', manager.getSession(id)?.hostId ?? ''));
  await manager.retry(id);
  const question = manager.getSession(id)?.pendingAuthentication;
  expect(question).toBeTruthy();
  await manager.resume(id);
  expect(manager.getSession(id)?.pendingAuthentication).toBe(question);
  await change({ password: 'new' });
  module.connect.mockResolvedValueOnce(connected('new'));
  await manager.resume(id);
  expect(module.connect.mock.lastCall?.[0]).toMatchObject({ password: 'new' });
  await manager.resume(id);
  expect(module.connect).toHaveBeenCalledTimes(2);
});

test.each(['ssh_keyboard_interactive_failed', 'ssh_keyboard_interactive_required'] as const)(
  'after %s the user answers in place of the one-time password',
  async (code) => {
    const { id, answer } = await heldAttempt();
    const second = Promise.withResolvers<ConnectResult>();
    module.connect.mockReturnValueOnce(second.promise);
    answer(refused(code, 'host'));
    await vi.waitFor(() => expect(module.connect).toHaveBeenCalledTimes(2));
    const config = module.connect.mock.lastCall?.[0];
    expect(config).toMatchObject({ otpEnabled: false, otpSecret: null });
    const payload = questionOf('host');
    const requestId = config?.connectionRequestId ?? '';
    events.emit('onChallenge', { type: 'keyboardInteractive', requestId, challengeId: 'c', payload });
    expect(manager.getSession(id)?.pendingAuthentication).toMatchObject({
      challengeId: 'c',
      // He hasn't typed anything yet.
      retry: false,
    });
    second.resolve(connected('native'));
    await vi.waitFor(() => expect(manager.getSession(id)?.status).toBe('connected'));
  },
);

test('a one-time password that was put right in the saved host is sent again', async () => {
  const saved = { name: '', address: '127.0.0.1', port: 22, authMode: 'manual', username: 'anna' } as const;
  const otp = { otpEnabled: true, otpSecret: 'GEZDGNBV' };
  const host = await saveHost({ ...saved, ...otp });
  const { id, answer } = await heldAttempt(host.id);
  module.connect.mockReturnValueOnce(new Promise(() => {}));
  answer(refused('ssh_keyboard_interactive_failed', host.id));
  await vi.waitFor(() => expect(module.connect).toHaveBeenCalledTimes(2));
  await ask(id, host.id, null);
  const right = { ...otp, otpSecret: 'MZXW6YTB' };
  await saveHost({ ...saved, ...right, id: host.id });
  module.connect.mockResolvedValueOnce(connected('right'));
  await manager.resume(id);
  expect(module.connect.mock.lastCall?.[0]).toMatchObject(right);
});

/** The newest attempt asks; the user answers at once unless the question shall stay open. */
async function ask(id: string, hostId: string, answer: string | null) {
  const requestId = module.connect.mock.lastCall?.[0].connectionRequestId ?? '';
  const payload = questionOf(hostId);
  events.emit('onChallenge', { type: 'keyboardInteractive', requestId, challengeId: 'c', payload });
  const asked = manager.getSession(id)?.pendingAuthentication;
  expect(asked?.authenticationTarget.hostId).toBe(hostId);
  if (answer) await manager.submitKeyboardInteractive(id, asked?.id ?? '', [answer]);
  return asked;
}

test('only the server that has refused an answer says so when it asks on the next connection', async () => {
  module.respondToChallenge.mockResolvedValue();
  const { id, answer } = await heldAttempt('telnet');
  const later = [1, 2].map(() => Promise.withResolvers<ConnectResult>());
  for (const { promise } of later) module.connect.mockReturnValueOnce(promise);

  const first = await ask(id, 'jump', 'wrong');
  expect(first?.retry).toBe(false);
  // A second tap, which arrives when the next server asks.
  const next = await ask(id, 'host', null);
  await manager.submitKeyboardInteractive(id, first?.id ?? '', ['wrong']);
  expect(module.respondToChallenge).toHaveBeenCalledOnce();
  expect(manager.getSession(id)?.pendingAuthentication).toBe(next);
  answer(refused('ssh_keyboard_interactive_failed', 'jump'));
  await vi.waitFor(() => expect(module.connect).toHaveBeenCalledTimes(2));
  expect((await ask(id, 'jump', 'right'))?.retry).toBe(true);

  // What comes after it asks for another connection.
  const hostKey = { host: '127.0.0.1', port: 22, algorithm: 'ssh-ed25519', publicKey: 'ssh-ed25519 AAAA' };
  const details = { ...hostKey, fingerprintSHA256: '', fingerprintMD5: '' };
  later[0]?.resolve({ ok: false, error: { code: 'ssh_host_key_unknown', message: '', details } });
  await vi.waitFor(() => expect(manager.getSession(id)?.pendingHostKey).toBeTruthy());
  void manager.retry(id);
  await vi.waitFor(() => expect(module.connect).toHaveBeenCalledTimes(3));
  expect((await ask(id, 'jump', 'right'))?.retry).toBe(false);
  later[1]?.resolve(connected('native'));
  await vi.waitFor(() => expect(manager.getSession(id)?.status).toBe('connected'));
});

test('a question whose server has hung up makes way for that news, answered or not', async () => {
  for (const [typed, error] of [
    [null, 'The server no longer waits'],
    ['late', 'The connection has been lost'],
  ] as const) {
    module.connect.mockReset();
    module.respondToChallenge.mockRejectedValue(new Error('This question is no longer open.'));
    const { id, answer } = await heldAttempt();
    await ask(id, 'host', typed).catch(() => {});
    answer({ ok: false, error: { code: 'ssh_connect_failed', message: 'connection closed', debugLog: [] } });
    await vi.waitFor(() => expect(manager.getSession(id)?.status).toBe('failed'));
    expect(manager.getSession(id)?.error).toContain(error);
    expect(manager.getSession(id)?.pendingAuthentication).toBeNull();
  }
});
