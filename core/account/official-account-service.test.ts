/*
 * Runs sign-in, renewal and sign-out against an account service and a database started for the
 * tests. Requests go out through `httpClient`, past a hook that can watch them or make them fail,
 * and the ID tokens in the answers can get other claims on the way back. Service, database and
 * build settings are shared, so a reset comes before each test, which then changes only what it is
 * about. The outcome is mostly read back with `getOfficialAccount`, since the stored record
 * decides whether somebody is signed in.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { HTTPRequest, SignInResult } from '#contract/platform/web.ts';
import type { Platform } from '#contract/platform.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { httpClient } from '#host/http-client.ts';
import { type AccountService, startAccountService } from '#lab/account-service.ts';
import { installSignInBrowser } from '#platform/sign-in-browser.ts';
import { isSigningIn, subscribeOfficialAccountChanges } from './account-changes.ts';
import { isOfficialAccountAvailable } from './account-settings.ts';
import {
  getFreshOfficialAccount,
  getOfficialAccessToken,
  logoutOfficialAccount,
  refreshOfficialAccount,
  refreshOfficialProfile,
  saveOfficialAccountRoute,
} from './official-account-service.ts';
import { clearOfficialAccount, getOfficialAccount } from './official-account-store.ts';
import { fetchOfficialAPI } from './official-api-client.ts';
import { cancelOfficialLogin, joinOfficialLogin, loginOfficialAccount } from './official-user.host.ts';
import { signInToAccount } from './sign-in-to-account.ts';

const redirectUri = 'http://127.0.0.1:1/return/authorize';

let host: TestDatabase;
let service: AccountService;
/**
 * Awaited before a request leaves. If it throws or rejects, the request fails as if the network
 * had; it can also change the stored account while a call is under way.
 */
let beforeRequest: (request: HTTPRequest) => unknown;
/** Changes the claims of the next ID tokens. */
let idTokenClaims: object;
/**
 * Stands in for the user and the browser: it gets the page's address and resolves to how the
 * sign-in ended.
 */
let browse: (url: string, signal?: AbortSignal) => Promise<SignInResult>;
const seconds = (fromNow: number) => Math.floor(Date.now() / 1000) + fromNow;
/** Nobody checks its signature: it comes straight from the identity server. */
function changeIDToken(body: string): string {
  const answer = JSON.parse(body);
  const [header, claims = '', signature] = answer.id_token.split('.');
  // A claim set to undefined disappears, since `JSON.stringify` leaves it out.
  const changed = { ...JSON.parse(Buffer.from(claims, 'base64url').toString()), ...idTokenClaims };
  const text = Buffer.from(JSON.stringify(changed)).toString('base64url');
  return JSON.stringify({ ...answer, id_token: [header, text, signature].join('.') });
}
/**
 * The platform gets this very object once, so tests have to change its fields in place. It is
 * filled before each test, when the service is running.
 */
const build = {} as Platform['build'];

beforeAll(async () => {
  service = await startAccountService(redirectUri);
  host = await startTestDatabase(undefined, {
    build,
    http: {
      async request(request, signal) {
        await beforeRequest(request);
        const answer = await httpClient.request(request, signal);
        // A refusal from the token endpoint holds no ID token to change and has to come through as
        // it is. Renewals use the same endpoint, so their ID tokens are changed too.
        return request.url.endsWith('/token') && answer.status === 200
          ? { ...answer, body: changeIDToken(answer.body) }
          : answer;
      },
    },
  });
  installSignInBrowser({
    returnAddress: () => redirectUri,
    // `browse` is looked up at each call, so a test can replace it after this installation.
    open: (url, _uri, _state, signal) => browse(url, signal),
  });
});

beforeEach(async () => {
  Object.assign(build, service.build);
  // The user is a new object each time because tests change its fields in place.
  Object.assign(service, { user: { id: 'user-1', name: 'Ada' }, tokenLifetime: 3600, snapshotClaims: {} });
  beforeRequest = () => {};
  idTokenClaims = {};
  browse = async (url) => ({ type: 'success', url: await service.browse(url, redirectUri) });
  await clearOfficialAccount();
});

afterAll(async () => {
  await host.remove();
  await service.close();
});

test('a sign-in stores who has signed in, and seals the tokens', async () => {
  const changed = vi.fn();
  const unlisten = subscribeOfficialAccountChanges(changed);
  const account = await signInToAccount();
  unlisten();
  expect(changed).toHaveBeenCalledTimes(1);
  expect(account).toMatchObject({ accountApiUrl: service.build.accountServiceUrl, user: service.user });
  // A precision of -2 allows a difference of up to 50 seconds, enough for the time that the
  // sign-in itself takes.
  expect(account.expiresAt / 1000).toBeCloseTo(Date.now() / 1000 + 3600, -2);
  expect(await getOfficialAccount()).toEqual(account);
  // Reads the values under all keys, so a token left in any record of this table would show up.
  const rows = JSON.stringify(await (await openVelmoraDatabase()).all('SELECT value FROM app_kv'));
  for (const token of [account.accessToken, account.refreshToken, account.idToken]) {
    expect(rows).not.toContain(token);
  }
});

// Each row spoils one thing and names the error for it. The changes are functions because the
// service doesn't exist yet when the table is built, and times such as `seconds(-1)` must be
// counted from the test's own start. The snapshot that ran out spans only 199 seconds, so it fails
// for its end and not for its length; the one of the future starts 60 seconds ahead, where 30 are
// allowed.
test.each<[string, () => unknown, string]>([
  ['the user gives up', () => (browse = async () => ({ type: 'cancel' })), 'errors:account.cancelled'],
  ['no browser', () => (browse = () => Promise.reject(new Error('blocked'))), 'errors:account.browserFailed'],
  [
    'a refusal',
    () =>
      (browse = async (url) => {
        // The app's own state lies in the address nested within the page's address. The refusal
        // must carry it: with another state the return would fail as invalid instead of as
        // refused.
        const state = new URL(new URL(url).searchParams.get('authorization_url') ?? '').searchParams.get(
          'state',
        );
        return { type: 'success', url: `${redirectUri}?error=access_denied&state=${state}` };
      }),
    'errors:account.failed',
  ],
  [
    'another user in the snapshot',
    () => (service.snapshotClaims = { sub: 'other', user: { id: 'other' } }),
    'errors:account.validationFailed',
  ],
  [
    'a snapshot for another sign-in',
    () => (service.snapshotClaims = { nonce: 'old' }),
    'errors:account.validationFailed',
  ],
  [
    'a snapshot that ran out',
    () => (service.snapshotClaims = { iat: seconds(-200), exp: seconds(-1) }),
    'errors:account.validationFailed',
  ],
  [
    'a snapshot that lives too long',
    () => (service.snapshotClaims = { exp: seconds(400) }),
    'errors:account.validationFailed',
  ],
  [
    'a snapshot of the future',
    () => (service.snapshotClaims = { iat: seconds(60) }),
    'errors:account.validationFailed',
  ],
  [
    'a snapshot that is not signed by the service',
    () => (build.accountSnapshotKey = btoa('k'.repeat(32))),
    'errors:account.validationFailed',
  ],
  ['an ID token for another app', () => (idTokenClaims = { aud: ['api'] }), 'errors:account.appMismatch'],
  [
    'an ID token of another server',
    () => (idTokenClaims = { iss: `${build.accountIssuerUrl}/` }),
    'errors:account.appMismatch',
  ],
  ['an ID token that ran out', () => (idTokenClaims = { exp: seconds(-1) }), 'errors:account.expired'],
  [
    'an ID token for another sign-in',
    () => (idTokenClaims = { nonce: 'old' }),
    'errors:account.validationFailed',
  ],
  [
    'an ID token for somebody else',
    () => (idTokenClaims = { sub: 'other' }),
    'errors:account.validationFailed',
  ],
  [
    'an identity server that is down',
    () => (build.accountIssuerUrl = 'http://127.0.0.1:1'),
    'errors:account.unavailable',
  ],
  [
    'an account service that is down',
    () => (build.accountServiceUrl = build.accountServiceMirrorUrl = 'http://127.0.0.1:1'),
    'connection.network',
  ],
  ['no service in this build', () => (build.accountServiceUrl = ''), 'errors:account.notSetUp'],
])('a sign-in that fails stores nothing: %s', async (_, prepare, message) => {
  // Has to run here, after `beforeEach`, which would undo the change.
  prepare();
  await expect(signInToAccount()).rejects.toThrow(message);
  expect(await getOfficialAccount()).toBeNull();
});

test('a sign-in that is begun again opens its page anew, and one that is given up fails nowhere', async () => {
  const isLeft = Promise.withResolvers<void>();
  const openPages = new Set<string>();
  // A page that nobody finishes: it closes only when its signal aborts.
  const stay: typeof browse = (url, signal) =>
    new Promise((resolve) => {
      openPages.add(url);
      signal?.addEventListener('abort', () => {
        openPages.delete(url);
        resolve({ type: 'dismiss' });
      });
      isLeft.resolve();
    });
  browse = stay;
  const first = loginOfficialAccount();
  // The first sign-in must have its page open, or the second would have nothing to replace.
  await isLeft.promise;
  const second = loginOfficialAccount();
  // The replaced sign-in resolves, so its caller has no error to show.
  await first;
  expect(isSigningIn.get()).toBe(true);
  // The second sign-in makes requests before it opens its page, so the page may appear later. One
  // open page also means that the first is closed.
  await vi.waitFor(() => expect(openPages.size).toBe(1));
  const joined = joinOfficialLogin();
  await cancelOfficialLogin();
  // Neither the cancelled sign-in nor the one who joined it may reject.
  await Promise.all([second, joined]);
  expect([isSigningIn.get(), openPages.size, await getOfficialAccount()]).toEqual([false, 0, null]);

  // Giving up in the browser is different from `cancelOfficialLogin`: here the caller gets an
  // error.
  browse = async () => ({ type: 'cancel' });
  await expect(loginOfficialAccount()).rejects.toThrow('errors:account.cancelled');
});

test('an ID token may be meant for other services too', async () => {
  idTokenClaims = { aud: ['velmora', 'api'], iat: undefined };
  expect(await signInToAccount()).toMatchObject({ user: service.user });
  // The forced renewal has its ID token checked as well, this time without a nonce.
  expect(await refreshOfficialAccount(true)).toMatchObject({ user: service.user });
});

test('without services nobody is signed in, and nothing is sent', async () => {
  Object.assign(build, { accountServiceUrl: '', accountServiceMirrorUrl: '', accountIssuerUrl: '' });
  // Replaced after the reset, so it counts only what the calls below send.
  beforeRequest = vi.fn();
  expect(isOfficialAccountAvailable()).toBe(false);
  expect(await getFreshOfficialAccount()).toBeNull();
  await expect(getOfficialAccessToken()).rejects.toThrow('errors:account.required');
  await logoutOfficialAccount();
  expect(beforeRequest).not.toHaveBeenCalled();
});

test('tokens are renewed a minute before they run out, and the user with them', async () => {
  // 59 seconds is just under the minute, so these tokens are due for renewal at once. The 90
  // seconds set below are above it, so the next tokens stay as they are until a renewal is forced.
  service.tokenLifetime = 59;
  const { refreshToken } = await signInToAccount();
  service.user.name = 'Ada L.';
  service.tokenLifetime = 90;
  // Two calls at once have to share one renewal: it replaces the refresh token, so a second
  // request with the old one would be refused.
  const [renewed, same] = await Promise.all([getFreshOfficialAccount(), refreshOfficialAccount()]);
  expect(same).toEqual(renewed);
  expect(renewed?.refreshToken).not.toBe(refreshToken);
  expect(renewed?.user.name).toBe('Ada L.');
  expect(await refreshOfficialAccount()).toEqual(renewed);
  // The plain call finds nothing to renew, and the forced one must not be content with its answer.
  const [, forced] = await Promise.all([refreshOfficialAccount(), refreshOfficialAccount(true)]);
  expect(forced?.refreshToken).not.toBe(renewed?.refreshToken);
  expect(await getOfficialAccount()).toEqual(forced);
});

test('renewed tokens are kept, whatever fails after them', async () => {
  const { refreshToken } = await signInToAccount();
  // Lets the token request through and fails the one for the user that follows it.
  beforeRequest = ({ url }) => {
    if (url.endsWith('/api/v2/account')) throw new Error('connection reset');
  };
  await expect(refreshOfficialAccount(true)).rejects.toThrow('connection reset');
  // Had the new refresh token been lost here, the stored one would be worthless and the next
  // renewal would end the sign-in.
  expect((await getOfficialAccount())?.refreshToken).not.toBe(refreshToken);
  beforeRequest = () => {};
  expect(await refreshOfficialAccount(true)).toMatchObject({ user: service.user });
});

test('only the identity server ends a sign-in, not a network that fails', async () => {
  const account = await signInToAccount();
  beforeRequest = () => Promise.reject(new Error('offline'));
  await expect(refreshOfficialAccount(true)).rejects.toThrow('errors:account.unavailable');
  expect(await getOfficialAccount()).toEqual(account);
  beforeRequest = () => {};
  const { secrets } = await openVelmoraDatabase();
  // The service doesn't know this access token, so the profile can only be read after a renewal
  // with the refresh token, which is still good.
  await secrets.write('official_account/accessToken', 'refused');
  expect(await refreshOfficialProfile()).toMatchObject({ user: service.user });
  const { idToken, accessToken } = (await getOfficialAccount()) ?? account;
  await secrets.write('official_account/refreshToken', 'revoked');
  // With the bad refresh token the record still counts as signed in. Only the server's refusal, in
  // the next call, removes it.
  expect(await getOfficialAccount()).toMatchObject({ idToken, accessToken });
  expect(await refreshOfficialAccount(true)).toBeNull();
  expect(await getOfficialAccount()).toBeNull();
});

test('a refresh that comes back after a sign-out brings nothing back', async () => {
  await signInToAccount();
  beforeRequest = async ({ url, method }) => {
    // Signs out after the renewal has begun but before its tokens arrive. They are valid, and
    // still must not be stored.
    if (method === 'POST' && url.endsWith('/token')) await clearOfficialAccount();
  };
  expect(await refreshOfficialAccount(true)).toBeNull();
  expect(await getOfficialAccount()).toBeNull();
});

test('signing out ends the grant at the server, and works without it', async () => {
  const account = await signInToAccount();
  await logoutOfficialAccount();
  expect(await getOfficialAccount()).toBeNull();
  // `refreshTokens` passes the library's error on unchanged, so the server's own code can be read
  // from it.
  await expect(
    (await import('./identity-client.ts')).refreshTokens(account.refreshToken),
  ).rejects.toMatchObject({ error: 'invalid_grant' });

  await signInToAccount();
  // The grant can't be revoked now, but the account must still leave this device.
  build.accountIssuerUrl = 'http://127.0.0.1:1';
  await logoutOfficialAccount();
  expect(await getOfficialAccount()).toBeNull();
});

test('a token that cannot be read signs nobody out, but what is incomplete counts as signed out', async () => {
  await signInToAccount();
  const database = await openVelmoraDatabase();
  // Damages one secret and leaves the record alone. The read must reject instead of giving null,
  // which would look like a sign-out.
  await database.run(`UPDATE secrets SET sealed = 'sealed:v1:damaged' WHERE name LIKE '%/refreshToken'`);
  await expect(getOfficialAccount()).rejects.toMatchObject({ code: 'secret_lost' });
  await expect(refreshOfficialAccount()).rejects.toMatchObject({ code: 'secret_lost' });
  // A new sign-in overwrites the damaged secret, so the user has a way out.
  expect(await signInToAccount()).toEqual(await getOfficialAccount());

  // An `expiresAt` of 0 makes the record incomplete, so it reads as null although user and tokens
  // are there.
  await database.run(
    `UPDATE app_kv SET value = json_set(value, '$.expiresAt', 0) WHERE key LIKE 'official%'`,
  );
  const stored = () => database.all(`SELECT value FROM app_kv WHERE key LIKE 'official%'`);
  const before = await stored();
  expect(await getOfficialAccount()).toBeNull();
  // Reading an incomplete record must not delete or repair it.
  expect(await stored()).toEqual(before);
  expect(await signInToAccount()).toEqual(await getOfficialAccount());
});

test('the newest route to the sync data stays', async () => {
  const route = { channel: 'eu', generation: 2, baseUrl: 'a' };
  await signInToAccount();
  await saveOfficialAccountRoute('user-1', route);
  // Generation 1 comes after 2 but is older, so it is ignored, and so is the same generation when
  // the service tells it below. Generation 3 then replaces the stored route.
  await saveOfficialAccountRoute('user-1', { ...route, generation: 1, channel: 'us' });
  service.user.sync = { ...route, generation: 1 };
  expect((await refreshOfficialProfile())?.user.sync).toEqual(route);
  service.user.sync = { ...route, generation: 3 };
  expect((await refreshOfficialProfile())?.user.sync).toMatchObject({ generation: 3 });
  await expect(saveOfficialAccountRoute('other', route)).rejects.toThrow('errors:sync.accountMismatch');
});

// The second path begins as it should but resolves to "/api/admin", and URL parsers read the
// backslash in the third as a slash. The last row has a good path and an origin that isn't the
// account service's.
test.each([
  ['/api/v1/account', undefined, 'Invalid official API path'],
  ['/api/v2/../admin', undefined, 'Invalid official API path'],
  ['/api/v2/\\evil', undefined, 'Invalid official API path'],
  ['/api/v2/account', 'http://127.0.0.1:1', 'Invalid account API origin'],
])('a request to %s at %s is refused before it is sent', async (path, origin, message) => {
  beforeRequest = vi.fn();
  await expect(fetchOfficialAPI(path, {}, origin)).rejects.toThrow(message);
  expect(beforeRequest).not.toHaveBeenCalled();
});
