/*
 * Runs the Zorvane modules inside a real host core against a lab instance, with a scripted
 * instance and a scripted user. Requests to the instance end in answer, which looks them up in
 * answers. Pages that the app opens go to visit, whose parameters travel back through the sign-in
 * browser. Both scripts, the recorded requests and the one stored profile are shared by the tests
 * and set anew before each of them. The last test also opens terminals over SSH, and runs only
 * where the lab works.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import type { RequestListener } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import type { BastionAnswers } from '#contract/ssh/bastion.ts';
import { initialTerminalSize } from '#contract/terminal-size.ts';
import { answerHost } from '#core/answer-host.host.ts';
import { saveCredential } from '#core/credentials/credential-store.host.ts';
import { followPageRequests } from '#core/page-requests.ts';
import { createHostCore, type OpenHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { activeBastion, installBastions } from '#hosts/bastion.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { type LabInstance, startLabInstance } from '#lab/lab-instance.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';
import { findAssistantLogin } from '#session/assistant-login.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';
import { NativeSSHClient } from '#session/engine-client/ssh-client.ts';
import { hostSessions } from '#session/host-sessions.ts';
import { listSessionHistories } from '#session/recent-connections.host.ts';
import { createSessionManager } from '#session/session-manager.ts';
import { activeBastionFinder } from './active-bastion.ts';
import { instanceAssetsState } from './instance-assets.ts';
import { loadZorvaneSSHAssets, resolveZorvaneSSHAsset } from './zorvane-assets.host.ts';
import { buildZorvaneSSHConnection } from './zorvane-connections.ts';
import { signInAgain } from './zorvane-form.host.ts';
import { normalizeZorvaneProfile, type ZorvaneProfile } from './zorvane-profile.ts';
import { updateZorvaneSettings } from './zorvane-settings-record.ts';
import { loadZorvaneSnippets } from './zorvane-snippets.host.ts';

let folder: string;
let core: OpenHostCore;
/**
 * Stays undefined where the lab can't run. The instance then starts without a gateway port.
 */
let lab: Lab | undefined;
let instance: LabInstance;
/** What the instance says, by method and path. */
let answers: { [Request in keyof BastionAnswers]?: unknown };
/** What the user does on a page that the app opens: the parameters of the way back, or null to close it. */
let visit: (page: URL) => Record<string, string> | null | 'stay' | Promise<Record<string, string>>;

/**
 * Drops the prefix and the query, so that GET /bastion/api/portal/assets/tree?protocol=ssh becomes
 * the key GET /api/portal/assets/tree. A request without an entry gets an empty body, not an error
 * status.
 */
const answer: RequestListener = ({ method, url = '' }, response) => {
  const request = `${method} ${url.replace('/bastion', '').replace(/\?.*/, '')}` as keyof BastionAnswers;
  response.end(JSON.stringify(answers[request]));
};

/**
 * Leaves out isLeaf: the loader has to find out by itself that such a node is an asset.
 */
const asset = (key: string, extra: object = {}, title = '') => ({ key, title, extra });
/**
 * Holds what the loader must cope with: padded keys and titles, a folder with nothing but an RDP
 * asset, a blank key, and a number where a node belongs. Of the four entries at the top, Europe
 * and gate are to remain.
 */
const tree = [
  {
    key: 'eu',
    title: ' Europe ',
    children: [
      { key: 'web', title: 'Web', isLeaf: false, children: [asset(' shop ', { network: 'shop.test:2200' })] },
      { key: 'desktops', isLeaf: false, children: [asset('desk', { protocol: 'rdp' })] },
    ],
  },
  asset('gate', { protocol: ' SSH ', restrictedShell: true }, 'Gate'),
  asset(' '),
  5,
];

beforeAll(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = await mkdtemp(join(tmpdir(), 'velmora-bastion-'));
  core = await createHostCore({ dataFolder: join(folder, 'data'), downloadsFolder: folder });
  // Plays the browser. Returning at once means that the user has closed the page, so each other
  // case has to keep the promise pending.
  const open = async (address: string, done: AbortSignal) => {
    const parameters = await visit(new URL(address));
    if (!parameters) return;
    // Never settles, not even when done aborts: this is the page that somebody leaves open.
    if (parameters === 'stay') return new Promise<void>(() => {});
    const back = core.signInBrowser.returnAddress('zorvane-authorize');
    core.signInBrowser.takeReturn(new URL(`${back}?${new URLSearchParams(parameters)}`));
    // The page stays until the app is done with it. Resolving right after the return would look
    // like a page that was closed.
    return new Promise<void>((closed) => done.addEventListener('abort', () => closed()));
  };
  installPlatform(createPlatform(connectDirectly(core), withoutPage()));
  followPageRequests({ open, answer: answerHost });
  if (labWorksHere) lab = await openLab();
  const gatewayPort = lab && Number(await lab.start('sshd'));
  // Without a lab gatewayPort is undefined, and spreading that adds no property at all.
  instance = await startLabInstance({ answer, ...(gatewayPort && { gatewayPort }) });
});
// The folder goes last, as the data of the core lies in it.
afterAll(async () => {
  await core.close();
  instance.close();
  await lab?.close();
  await rm(folder, { recursive: true });
});
// A page that a test doesn't expect is closed at once, so the access fails instead of hanging. The
// list of requests is emptied in place, because it belongs to the instance.
beforeEach(async () => {
  answers = { 'GET /api/portal/assets/tree': tree };
  visit = () => null;
  instance.requests.length = 0;
  await register();
});

/**
 * Replaces all settings with the one profile p, so nothing of an earlier call survives. The
 * changes come last and win over the address and token of the instance; what they leave out gets
 * its default, such as port 2022 and the proxy switched on.
 */
async function register(changes: Partial<ZorvaneProfile> = {}): Promise<ZorvaneProfile> {
  const { baseUrl, token: apiToken } = instance.access;
  const profile = normalizeZorvaneProfile({ id: 'p', baseUrl, apiToken, ...changes });
  await updateZorvaneSettings(() => ({ activeProfileId: 'p', profiles: [profile] }));
  return profile;
}

const attended = { allowInteractiveAuthorization: true };
/**
 * The blank profile id must lead to the active instance, here p.
 */
const shop = async () => (await resolveZorvaneSSHAsset({ profileId: ' ', assetId: 'shop' })).asset;

test('the lists of hosts show the active instance, and open its assets', async () => {
  const opened: unknown[] = [];
  // The callback stands in for the session manager: it records what it was asked to open, and its
  // result must come back from openSession unchanged.
  installBastions(
    activeBastionFinder((...asked) => {
      opened.push(asked);
      return 'session';
    }),
  );
  const bastion = await activeBastion();
  // The profile has no name, so its label falls back to the host of its address.
  expect(bastion).toMatchObject({ id: 'p', label: new URL(instance.access.baseUrl).host, port: 2022 });
  // Terminals name it, also those that come back before anybody has asked it for anything.
  expect(bastion?.known().label).toBe(bastion?.label);
  const asset = await shop();
  expect(await bastion?.loadAssets()).toHaveLength(2);
  expect(bastion?.assetHost(asset)).toMatchObject({ name: 'shop', address: 'shop.test', port: 2200 });
  const host = { source: 'zorvane', profileId: 'p', id: 'zorvane:p:shop' } as AIGlobalHost;
  expect(await findAssistantLogin(host, new AbortController().signal)).toMatchObject({
    connection: { hostId: 'zorvane:p:shop', username: '', zorvaneAssetId: 'shop' },
  });
  expect(bastion?.openSession(asset, { purpose: 'sftp' })).toBe('session');
  expect(opened).toEqual([['p', asset, { purpose: 'sftp' }]]);
  // The finder has to look at the settings again: the instance it gave before is no longer there.
  await updateZorvaneSettings(() => ({ activeProfileId: '', profiles: [] }));
  expect(await activeBastion()).toBeNull();
});

test('a new sign-in brings back all that was lost', async () => {
  const reconnect = vi.spyOn(hostSessions, 'reconnectNow');
  // Hands back the state that the opened page carried in its address, as a real instance would,
  // with a token that this one accepts.
  visit = ({ searchParams }) => ({
    state: searchParams.get('state') ?? '',
    token: instance.access.token,
  });
  // True means that the attempt ended well. One that is given up resolves to false, and reconnects
  // nothing.
  expect(await signInAgain('p')).toBe(true);
  expect(reconnect).toHaveBeenCalledOnce();
  // A terminal may offer it for an instance that was deleted meanwhile.
  await expect(signInAgain('gone')).rejects.toThrow('errors:zorvane.instanceMissing');
});

test('the tree holds SSH assets and the folders around them', async () => {
  const nodes = await loadZorvaneSSHAssets('p');
  // The first entry is the request for the tree, since the list was emptied before the test.
  expect(instance.requests[0]?.path).toMatch(/\?protocol=ssh&keyword=$/);
  expect(nodes).toMatchObject([
    { title: 'Europe', children: [{ title: 'Web', children: [{ key: 'shop', title: 'shop' }] }] },
    { key: 'gate', isLeaf: true },
  ]);
  // Only Web is left: the folder desktops held no SSH asset.
  expect((nodes[0]?.children ?? []).length).toBe(1);
  // The path joins the trimmed titles of the folders, from the outermost inwards.
  expect(await shop()).toMatchObject({ id: 'shop', groupPath: 'Europe / Web' });
  // The key web exists, but belongs to a folder, which can't be opened.
  await expect(resolveZorvaneSSHAsset({ profileId: 'p', assetId: 'web' })).rejects.toThrow('assetMissing');

  const title = 'x'.repeat(5000);
  // Wraps the node last in 300 folders, each with an asset beside the next level. Their titles
  // alone come to 300 × 5000 = 1,500,000 characters.
  const deep = Array.from({ length: 300 }).reduce<object>(
    (below) => ({ key: 'folder', title, children: [{ key: 'asset' }, below] }),
    { key: 'last' },
  );
  // One remark of 5000 × 200 = 1,000,000 characters, on an asset that is otherwise fine.
  const wordy = { key: 'wordy', extra: { remark: title.repeat(200) } };
  answers = { 'GET /api/portal/assets/tree': [deep, wordy] };
  await expect(shop()).rejects.toThrow('assetMissing');
  // More than 2,500,000 characters came in, so staying below 20,000 takes limits on both the depth
  // and the length of texts.
  expect(JSON.stringify(await loadZorvaneSSHAssets('p')).length).toBeLessThan(20_000);

  // An object in place of the list fails the whole tree, while a snippet without id and content is
  // merely left out.
  answers = {
    'GET /api/portal/assets/tree': {},
    'GET /api/portal/snippets': [{ id: ' s ', content: 'uptime', createdAt: '1' }, { name: 'lost' }],
  };
  await expect(loadZorvaneSSHAssets('p')).rejects.toThrow('errors:zorvane.invalidAssets');
  // The id is trimmed, and a time that comes as text counts as 0.
  expect(await loadZorvaneSnippets('p')).toMatchObject([{ id: 's', content: 'uptime', createdAt: 0 }]);
});

describe('an access that wants approval', () => {
  const start = 'POST /api/portal/access-authorizations';
  const connect = async () => buildZorvaneSSHConnection('p', await shop(), initialTerminalSize, attended);
  /** Others may ask the instance meanwhile, but send it nothing. */
  const stateOf = () =>
    JSON.parse(instance.requests.findLast(({ body }) => body)?.body ?? '').state as string;
  // Runs after the outer beforeEach, which has just replaced answers, so these entries never reach
  // tests outside this group.
  beforeEach(() => {
    answers['GET /api/portal/access-authorizations/status'] = { required: true };
    answers[start] = { authorizeUrl: '/approve' };
  });

  test('is approved on one page of the instance for all that come together, and one left open holds up nobody else', async () => {
    const pages: string[] = [];
    const asked = vi.fn();
    const connectAsked = async () =>
      buildZorvaneSSHConnection('p', await shop(), initialTerminalSize, { ...attended, onAsked: asked });
    visit = async ({ href }) => {
      pages.push(href);
      // The page waits until both callers have been told that it is the user's turn. This proves
      // that the second one joined while the page was open.
      await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2));
      return { state: stateOf(), status: 'success' };
    };
    await Promise.all([connectAsked(), connectAsked()]);
    const page = new URL('/approve', instance.access.baseUrl).href;
    // One page for two connections.
    expect(pages).toEqual([page]);

    const opened = Promise.withResolvers<void>();
    visit = () => {
      opened.resolve();
      return 'stay';
    };
    // Not awaited, as its page never ends.
    void connectAsked();
    // The first attempt must have called visit before it is replaced below, or it would be
    // approved too.
    await opened.promise;
    visit = () => ({ state: stateOf(), status: 'success' });
    // Another asset doesn't wait for the page of shop, which is still open.
    await buildZorvaneSSHConnection('p', { ...(await shop()), id: 'mail' }, initialTerminalSize, attended);
    expect(instance.requests.findLast(({ body }) => body)?.body).toContain('"assetId":"mail"');
    // Puts the clock 60,000 ms ahead. From then on a new attempt for shop must no longer join the
    // page left open, or the next line would never finish.
    vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000);
    await connect();
    vi.restoreAllMocks();
  });

  test('that is given up makes way for the next one', async () => {
    const opened = Promise.withResolvers<void>();
    visit = () => {
      opened.resolve();
      return 'stay';
    };
    const giveUp = new AbortController();
    const asset = await shop();
    const first = buildZorvaneSSHConnection('p', asset, initialTerminalSize, {
      ...attended,
      signal: giveUp.signal,
    });
    await opened.promise;
    const next = connect();
    // Replaced before the abort, so that the page for the next attempt is approved. With the old
    // visit it would stay open for good.
    visit = () => ({ state: stateOf(), status: 'success' });
    giveUp.abort();
    await expect(first).rejects.toThrow('errors:zorvane.authCancelled');
    await next;
  });

  test('does without it where nobody can be asked', async () => {
    // Without options nobody may be asked: the connection is built although the instance requires
    // an approval.
    expect(await buildZorvaneSSHConnection('p', await shop())).toMatchObject({ config: { username: '' } });
    // An approval that was given before is enough. Were a page opened here, the default visit
    // would close it and connect would fail.
    answers['GET /api/portal/access-authorizations/status'] = { required: true, authorized: true };
    await connect();
  });

  // Each row holds the expected error, the reply to the start of the authorization, and what the
  // page returns, where null closes it. In the fifth row the error outweighs the status success;
  // in the last one an empty error counts as none, but the status is missing.
  test.each<[string, unknown, Record<string, string> | null]>([
    ['assetAuthUrlMissing', null, null],
    ['assetAuthUrlInvalid', { authorizeUrl: 'http://elsewhere.test/approve' }, null],
    ['assetAuthUrlInvalid', { authorizeUrl: 'javascript:alert(1)' }, null],
    ['authCancelled', { authorizeUrl: '/approve' }, null],
    ['authDenied', { authorizeUrl: '/approve' }, { error: 'no', status: 'success' }],
    ['assetAuthIncomplete', { authorizeUrl: '/approve' }, { error: '' }],
  ])('fails with "%s" for %j and %j', async (key, started, returned) => {
    answers[start] = started;
    // Null stays null and closes the page. Otherwise the right state is added, so that no row
    // fails for its state.
    visit = () => returned && { state: stateOf(), ...returned };
    await expect(connect()).rejects.toThrow(`errors:zorvane.${key}`);
  });
});

describe('with a managed key', () => {
  test('the user name tells account and asset, and nobody is asked', async () => {
    const { privateKey, credentialId } = await managedKey();
    // The padding is on purpose: ann is trimmed for the user name, and the blank gateway gives way
    // to the host of the instance's address. Without the proxy its address and token have to be
    // null.
    await register({ credentialId, accountUsername: ' ann ', sshHost: ' ', sshProxyEnabled: false });
    const { host, config } = await buildZorvaneSSHConnection(
      'p',
      await shop(),
      initialTerminalSize,
      attended,
    );
    expect(host).toMatchObject({ id: 'zorvane:p:shop', address: 'shop.test', port: 2200, credentialId });
    expect(config).toMatchObject({
      host: '127.0.0.1',
      port: 2022,
      username: 'ann:shop',
      authMethod: 'privateKey',
      privateKey,
      zorvaneProxyUrl: null,
      zorvaneProxyToken: null,
    });
    // Covers the question for the status as well as the start of an authorization: the key makes
    // both needless, even though the user could be asked.
    expect(instance.requests.filter(({ path }) => path.includes('authorizations'))).toEqual([]);
  });

  // The credential key is never stored. The first row still reports the user name, because that is
  // checked before the credential is looked up.
  test.each<[string, Partial<ZorvaneProfile>]>([
    ['usernameMissing', { credentialId: 'key' }],
    ['credentialMissing', { credentialId: 'key', accountUsername: 'ann' }],
    ['tokenMissing', { apiToken: ' ' }],
  ])('fails with "%s" for %j', async (key, changes) => {
    // Resolved while the profile still works, so that the error can only come from building the
    // connection.
    const asset = await shop();
    await register(changes);
    await expect(buildZorvaneSSHConnection('p', asset)).rejects.toThrow(`errors:zorvane.${key}`);
  });
});

/**
 * Stores a newly generated key on each call, and returns its text too, for comparison with the
 * finished connection.
 */
async function managedKey() {
  const { privateKey } = await getVelmoraNativeModule().generateManagedSSHKey('ed25519');
  const { id } = await saveCredential({ name: 'key', username: '', authType: 'privateKey', privateKey });
  return { privateKey, credentialId: id };
}

test.runIf(labWorksHere)('an asset opens through the instance, with a login for this once', async () => {
  const manager = createSessionManager(new NativeSSHClient());
  const asset = await shop();
  const id = manager.openZorvaneSession('p', asset);
  expect(manager.getSession(id)).toMatchObject({ hostId: 'zorvane:p:shop', host: { address: 'shop.test' } });
  // Empty until the session has met the unknown host key and waits for the user's decision.
  const asked = () => manager.getSession(id)?.pendingHostKey?.id ?? '';
  await vi.waitFor(() => expect(asked()).toBeTruthy(), 10_000);
  await manager.acceptHostKey(id, asked());
  expect(manager.getSession(id)?.status).toBe('connected');
  expect(manager.getSFTPFavoriteScope(id)).toBe('zorvane:p/shop');
  // Sessions through an instance leave no entry in the history.
  expect(await listSessionHistories()).toEqual([]);
  // Who closes the instance's page isn't led there again unasked.
  answers['GET /api/portal/access-authorizations/status'] = { required: true };
  answers['POST /api/portal/access-authorizations'] = { authorizeUrl: '/approve' };
  // The default visit closes the approval page at once, which has to end as declined and not as a
  // failure.
  await manager.retry(id);
  expect(manager.getSession(id)).toMatchObject({ status: 'disconnected', closeReason: 'declined' });
  await manager.destroy(id);

  // With a key of its own the terminal asks the instance nothing before it comes.
  const { credentialId } = await managedKey();
  // The asset was resolved earlier with a valid token. With the key nothing is asked while the
  // connection is built, so the expired token comes to light only afterwards.
  await register({ credentialId, accountUsername: 'ann', apiToken: 'expired' });
  // Keeps the expected failure out of the test's output.
  const told = vi.spyOn(console, 'error').mockReturnValue();
  const refused = manager.openZorvaneSession('p', asset);
  await vi.waitFor(() => expect(instanceAssetsState.get().p?.wantsSignIn).toBe(true), 10_000);
  await manager.destroy(refused);
  told.mockRestore();
});
