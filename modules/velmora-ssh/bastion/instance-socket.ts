/*
 * Gives the requests and the tunnel to an instance one way to connect. `reach` opens the raw
 * socket first; for http: that is already the result, otherwise TLS is laid over the same socket,
 * with the user's client certificate if he has one. A returned socket belongs to the caller, who
 * destroys it.
 */
import type { Socket } from 'node:net';
import { createSecureContext, type SecureContext } from 'node:tls';
import { namedFailure } from '#contract/failure.ts';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { encrypt } from '#modules/velmora-ssh/connection/encrypt.ts';
import { reach } from '#modules/velmora-ssh/connection/reach.ts';
import { trustSystemAuthorities } from '#modules/velmora-ssh/connection/system-authorities.ts';
import { type ClientCertificate, readClientCertificate } from './client-certificate.ts';
import { serverOf } from './instance-address.ts';

/** A connection to an instance's web side, through the user's proxy and encrypted as he has set it. */
export async function openInstanceSocket(
  access: BastionAccess,
  url: URL,
  signal: AbortSignal,
): Promise<Socket> {
  // Switched off, this is `false`, and spreading `false` adds no fields to what `reach` gets.
  const proxy = access.upstreamProxyEnabled && {
    proxyType: access.upstreamProxyType,
    proxyAddress: access.upstreamProxyAddress,
    proxyPort: access.upstreamProxyPort,
    proxyUsername: access.upstreamProxyUsername,
    proxyPassword: access.upstreamProxyPassword,
  };
  const server = serverOf(url);
  const socket = (await reach({ ...server, ...proxy }, null, signal)) as Socket;
  // A proxy's answer leaves it paused, which Node's HTTP client doesn't expect.
  if (url.protocol === 'http:') return socket.resume();
  // Until `encrypt` has succeeded, the caller knows nothing of the socket. An unreadable
  // certificate, an abort or a failed handshake therefore closes it here, or it would stay open.
  try {
    const certificate = await unlessAborted(signal, readClientCertificate(access));
    const secureContext = certificate ? await contextWith(certificate) : undefined;
    const rejectUnauthorized = !access.insecureSkipVerify;
    return await encrypt(server.host, socket, signal, { secureContext, rejectUnauthorized });
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

async function contextWith(certificate: ClientCertificate): Promise<SecureContext> {
  // It keeps those that are trusted now.
  await trustSystemAuthorities();
  // Only the making of the context is caught, so trouble with the system's authorities isn't
  // reported as a bad certificate.
  try {
    return createSecureContext(certificate);
  } catch (error) {
    throw certificateFailure(error as NodeJS.ErrnoException);
  }
}

function certificateFailure({ code, message }: NodeJS.ErrnoException) {
  // OpenSSL tells a wrong password only in its message, such as "mac verify failure", so the words
  // are looked at before the code.
  if (/mac verify/.test(message)) return namedFailure('certificate_password_wrong');
  const isOutdated = code === 'ERR_CRYPTO_UNSUPPORTED_OPERATION';
  return namedFailure(isOutdated ? 'certificate_outdated' : 'certificate_unreadable');
}
