import { namedFailure } from '#contract/failure.ts';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import type { BastionConnection, SessionMarks, SSHHostConnection } from '#contract/ssh/connection.ts';
import type { SessionEvents } from '#contract/ssh/session.ts';
import type { Attempt } from '#modules/velmora-ssh/connection/attempt.ts';
import { ConnectFailure } from '#modules/velmora-ssh/connection/connect-failure.ts';
import { startDeadline } from '#modules/velmora-ssh/connection/deadline.ts';
import { plainServer } from '#modules/velmora-ssh/connection/plain-server.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Session, Sessions } from '#modules/velmora-ssh/session.ts';
import { openSSHSession } from '#modules/velmora-ssh/ssh-session.ts';
import { instanceAddress, serverOf } from './instance-address.ts';
import { openInstanceTunnel } from './instance-tunnel.ts';
import { fetchOneTimeLogin } from './one-time-login.ts';

export function openBastionSession(
  config: BastionConnection & SessionMarks,
  attempt: Attempt,
  sessions: Sessions,
  events: EventChannels<SessionEvents>,
): Promise<Session> {
  return openThroughBastion(config, attempt, (server, way) =>
    openSSHSession({ ...config, ...server }, way, sessions, events),
  );
}

/** Connects to an asset: SSH to the instance's gateway, which leads on to the asset that the user name tells. */
export async function openThroughBastion<Opened>(
  config: BastionConnection,
  attempt: Attempt,
  open: (server: SSHHostConnection, way: Attempt) => Promise<Opened>,
): Promise<Opened> {
  const access = accessOf(config);
  const gateway = { ...config, ...plainServer, encoding: 'utf-8', backspaceMode: 'default' } as const;
  const isOneTime = !config.username;
  const server = isOneTime ? { ...gateway, ...(await askForLogin(config, access, attempt)) } : gateway;
  const { zorvaneProxyUrl: baseUrl, zorvaneProxyToken: token } = config;
  const way: Attempt = baseUrl
    ? {
        ...attempt,
        reach(signal) {
          attempt.log('through the web address of the instance');
          return openInstanceTunnel({ ...access, baseUrl, token: token ?? '' }, signal);
        },
      }
    : attempt;
  try {
    return await open(server, way);
  } catch (error) {
    // As it stands, the app would ask the user for a password that he can't know.
    const isRefused =
      error instanceof ConnectFailure && /^ssh_(auth_failed|key_refused)$/.test(error.answer.code);
    throw isOneTime && isRefused ? namedFailure('one_time_login_refused') : error;
  }
}

async function askForLogin(config: BastionConnection, access: BastionAccess, attempt: Attempt) {
  const web = serverOf(instanceAddress(access.baseUrl, '/'));
  attempt.log(`asking ${web.host} for a one-time login`);
  const deadline = startDeadline(web, config.timeoutSec);
  try {
    const signal = AbortSignal.any([attempt.signal, deadline.signal]);
    return await fetchOneTimeLogin(access, config.zorvaneAssetId, signal);
  } finally {
    deadline.stop();
  }
}

function accessOf(config: BastionConnection): BastionAccess {
  return {
    baseUrl: config.zorvaneBaseUrl,
    token: config.zorvaneApiToken,
    basicAuthEnabled: config.zorvaneBasicAuthEnabled,
    basicAuthUsername: config.zorvaneBasicAuthUsername,
    basicAuthPassword: config.zorvaneBasicAuthPassword,
    insecureSkipVerify: config.zorvaneInsecureSkipVerify,
    mtlsEnabled: config.zorvaneMTLSEnabled,
    mtlsP12Data: config.zorvaneMTLSP12Data,
    mtlsP12Password: config.zorvaneMTLSP12Password,
    upstreamProxyEnabled: config.zorvaneUpstreamProxyEnabled,
    upstreamProxyType: config.zorvaneUpstreamProxyType,
    upstreamProxyAddress: config.zorvaneUpstreamProxyAddress,
    upstreamProxyPort: config.zorvaneUpstreamProxyPort,
    upstreamProxyUsername: config.zorvaneUpstreamProxyUsername,
    upstreamProxyPassword: config.zorvaneUpstreamProxyPassword,
    customHeaders: config.zorvaneCustomHeaders,
  };
}
