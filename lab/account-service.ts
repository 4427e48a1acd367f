import { generateKeyPairSync, randomUUID, sign } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Provider } from 'oidc-provider';
import type { BuildSettings } from '#contract/platform/device.ts';
import type { OfficialAccount } from '#core/account/official-account-record.ts';

export interface AccountService {
  /** For `platform().build`. */
  build: Pick<
    BuildSettings,
    | 'accountServiceUrl'
    | 'accountServiceMirrorUrl'
    | 'accountIssuerUrl'
    | 'accountSnapshotKey'
    | 'aiPortalUrl'
  >;
  /** What the account service answers about whoever signs in. */
  user: { id: string; [other: string]: unknown };
  /** Seconds that the next access tokens live. */
  tokenLifetime: number;
  /** Changes the claims of the next snapshots. */
  snapshotClaims: object;
  /** Of the official AI service. */
  aiBalance: number;
  /** Where the sync data lies. Moving to another channel raises the generation: the data stays behind. */
  syncRoute: SyncRoute;
  /** The sync sessions handed out: access token to the data's place, "user-1/global/1". */
  syncSessions: Map<string, string>;
  /** Signs in without a browser: what the app stores afterwards. */
  signIn(): Promise<OfficialAccount>;
  /** Stands for the browser: goes through all pages until one leads to the redirect address, and returns that one. */
  browse(url: string, redirectUri: string): Promise<string>;
  close(): Promise<void>;
}

interface SyncRoute {
  baseUrl: string;
  channel: string;
  generation: number;
  channels: { id: string; name: string; enabled: boolean }[];
}

interface Answer {
  status: number;
  body?: object;
}

const sessionLifetimeMs = 600_000;

/** A real identity server, and what the maker's account service adds to it. The mirror of the service is out of order. */
export async function startAccountService(redirectUri: string): Promise<AccountService> {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  /** The requests of the sign-ins that run, by their state. */
  const running = new Map<string, URLSearchParams>();
  const identity = await listen((request, response) => {
    const { searchParams: asked } = new URL(request.url ?? '', identity.origin);
    if (asked.has('code_challenge')) running.set(asked.get('state') ?? '', asked);
    const setHeader = response.setHeader.bind(response);
    response.setHeader = (name, value) =>
      setHeader(name, name.toLowerCase() === 'location' ? withSnapshot(String(value)) : value);
    return provider.callback()(request, response);
  });
  const api = await listen(async (request, response) => {
    const url = new URL(request.url ?? '', api.origin);
    if (url.pathname === '/auth/client') {
      response.writeHead(302, { location: url.searchParams.get('authorization_url') ?? '' }).end();
    } else if (url.pathname === '/api/health') {
      response.end('{"status":"ok"}');
    } else {
      const token = request.headers.authorization?.replace('Bearer ', '') ?? '';
      const isKnown = await provider.AccessToken.find(token);
      const { status, body }: Answer = isKnown ? await answer(request, url.pathname) : { status: 401 };
      response.writeHead(status).end(body && JSON.stringify(body));
    }
  });
  const mirror = await listen((_, response) => response.writeHead(503).end());

  // That all of it is forgotten at the end is no news here.
  const { warn } = console;
  console.warn = () => {};
  const provider = new Provider(identity.origin, {
    clients: [
      {
        client_id: 'velmora',
        application_type: 'native',
        token_endpoint_auth_method: 'none',
        redirect_uris: [redirectUri],
        grant_types: ['authorization_code', 'refresh_token'],
      },
    ],
    cookies: { keys: ['lab'] },
    features: {
      devInteractions: { enabled: false },
      revocation: { enabled: true, allowedPolicy: async () => true },
    },
    interactions: { url: (_, { uid }) => `/login/${uid}` },
    issueRefreshToken: async () => true,
    rotateRefreshToken: true,
    ttl: {
      AccessToken: () => service.tokenLifetime,
      IdToken: 3600,
      RefreshToken: 3600,
      Session: 60,
      Interaction: 60,
      Grant: 3600,
    },
    findAccount: (_, sub) => ({ accountId: sub, claims: () => ({ sub }) }),
    async loadExistingGrant({ oidc }) {
      const accountId = oidc.session?.accountId;
      if (!accountId || !oidc.client) return undefined;
      const grant = new provider.Grant({ accountId, clientId: oidc.client.clientId });
      grant.addOIDCScope('openid profile email offline_access');
      await grant.save();
      return grant;
    },
  });
  console.warn = warn;
  provider.use(async (context, next) => {
    if (!context.path.startsWith('/login/')) return next();
    context.respond = false;
    await provider.interactionFinished(context.req, context.res, {
      login: { accountId: service.user.id },
      consent: {},
    });
  });

  const service: AccountService = {
    build: {
      accountServiceUrl: api.origin,
      accountServiceMirrorUrl: mirror.origin,
      accountIssuerUrl: identity.origin,
      accountSnapshotKey: publicKey.export({ format: 'der', type: 'spki' }).subarray(-32).toString('base64'),
      aiPortalUrl: api.origin,
    },
    user: { id: 'user-1', name: 'Ada' },
    tokenLifetime: 3600,
    snapshotClaims: {},
    aiBalance: 12.5,
    syncRoute: {
      baseUrl: 'https://127.0.0.1:1',
      channel: 'global',
      generation: 1,
      channels: [
        { id: 'global', name: 'Global', enabled: true },
        { id: 'cn-mainland', name: 'Mainland China', enabled: true },
      ],
    },
    syncSessions: new Map(),
    async signIn() {
      const client = await provider.Client.find('velmora');
      if (!client) throw new Error('The app is not known.');
      const grant = new provider.Grant({ accountId: service.user.id, clientId: client.clientId });
      const token = new provider.AccessToken({
        accountId: service.user.id,
        client,
        grantId: await grant.save(),
        gty: 'authorization_code',
        scope: 'openid',
      } as ConstructorParameters<typeof provider.AccessToken>[0]);
      return {
        accessToken: await token.save(),
        refreshToken: 'none',
        idToken: 'none',
        expiresAt: Date.now() + service.tokenLifetime * 1000,
        accountApiUrl: api.origin,
        user: service.user,
      };
    },
    async browse(url, redirectUri) {
      const cookies = new Map<string, string>();
      let next = new URL(url);
      for (let pages = 0; !next.href.startsWith(redirectUri); pages++) {
        if (pages > 10) throw new Error('The sign-in goes round in circles.');
        const cookie = [...cookies].map((pair) => pair.join('=')).join('; ');
        const response = await fetch(next, { redirect: 'manual', headers: { cookie } });
        for (const line of response.headers.getSetCookie()) {
          const [name = '', value = ''] = line.split(';')[0]?.split('=') ?? [];
          cookies.set(name, value);
        }
        const location = response.headers.get('location');
        if (!location) throw new Error(`${next.pathname} leads nowhere: ${await response.text()}`);
        next = new URL(location, next);
      }
      return next.href;
    },
    close: async () => {
      await Promise.all([identity, api, mirror].map((server) => server.close()));
    },
  };

  async function answer(request: IncomingMessage, path: string): Promise<Answer> {
    const { syncRoute: route, user } = service;
    switch (`${request.method} ${path}`) {
      case 'GET /api/v2/account':
        return { status: 200, body: user };
      case 'GET /api/account/ai/wallet':
        return { status: 200, body: { balance: service.aiBalance } };
      case 'GET /api/v2/account/sync-region':
        return { status: 200, body: route };
      case 'POST /api/v2/account/sync-region': {
        const { channel, expectedGeneration } = await readJSON(request);
        if (!route.channels.some(({ id, enabled }) => id === channel && enabled)) return { status: 400 };
        if (expectedGeneration !== route.generation) {
          return { status: 409, body: { message: 'The region has changed.' } };
        }
        service.syncRoute = { ...route, channel, generation: route.generation + 1 };
        return { status: 200, body: service.syncRoute };
      }
      case 'POST /api/v2/sync/session': {
        const accessToken = randomUUID();
        service.syncSessions.set(accessToken, `${user.id}/${route.channel}/${route.generation}`);
        return { status: 200, body: { ...route, accessToken, expiresAt: Date.now() + sessionLifetimeMs } };
      }
      default:
        return { status: 404 };
    }
  }

  /** The way back to the app also tells who has signed in. */
  function withSnapshot(location: string): string {
    if (!location.startsWith(redirectUri)) return location;
    const url = new URL(location);
    const state = url.searchParams.get('state') ?? '';
    const asked = running.get(state);
    if (asked) url.searchParams.set('state', `${state}~${snapshotFor(asked)}`);
    return url.href;
  }

  function snapshotFor(asked: URLSearchParams): string {
    const now = Math.floor(Date.now() / 1000);
    const claims = {
      iss: 'velmora-license',
      aud: 'velmora-native-login',
      state: asked.get('state'),
      nonce: asked.get('nonce'),
      challenge: asked.get('code_challenge'),
      redirectUri: asked.get('redirect_uri'),
      sub: service.user.id,
      user: service.user,
      iat: now,
      exp: now + 300,
      ...service.snapshotClaims,
    };
    const parts = [{ alg: 'EdDSA', typ: 'velmora-login+jwt' }, claims];
    const text = parts.map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.');
    return `${text}.${sign(null, Buffer.from(text), privateKey).toString('base64url')}`;
  }
  return service;
}

async function readJSON(request: IncomingMessage) {
  let text = '';
  for await (const chunk of request) text += chunk;
  return JSON.parse(text);
}

async function listen(handle: RequestListener) {
  const server = createServer(handle).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
