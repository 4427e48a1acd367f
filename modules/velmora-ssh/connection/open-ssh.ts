import ssh2, { type Algorithms, type AnyAuthMethod, type AuthenticationType, type Client } from 'ssh2';
import { createFailure, namedFailure } from '#contract/failure.ts';
import type { SSHServer } from '#contract/ssh/connection.ts';
import { withoutSequences } from '#modules/velmora-ssh/without-sequences.ts';
import type { Attempt } from './attempt.ts';
import { plainFailure } from './connect-failure.ts';
import { type Deadline, startDeadline } from './deadline.ts';
import { createHostKeyCheck, hostKeyAlgorithms } from './host-key.ts';
import { askingServer, createLogin } from './login.ts';
import { type Hop, reach } from './reach.ts';
import {
  allowLongPackets,
  exchangeQuickly,
  guardChannels,
  ignoreFurtherHostKeys,
  onNotice,
  prepareKeys,
  serverVersion,
  signOnce,
  waitingPackets,
} from './ssh2-internals.ts';
import { takeTurns } from './take-turns.ts';

/** A page that the user shall open to log in: that takes longer than any time-out. */
const timeForLink = 5 * 60_000;

/** Far more than ever waits for a slow line: answers that nobody reads would fill the memory. */
const mostUnread = 64 * 1024 * 1024;
const mostUnreadPackets = 200_000;

const mostBanners = 50;
const longestBanner = 16_384;
const longestRefusal = 300;

/** Reaches a server, checks its key and logs in. */
export async function openSSH(server: SSHServer, hop: Hop | null, attempt: Attempt): Promise<Client> {
  const deadline = startDeadline(server, server.timeoutSec);
  const signal = AbortSignal.any([attempt.signal, deadline.signal]);
  try {
    attempt.log(`connecting to ${server.host}:${server.port}`);
    const stream = await (attempt.reach?.(signal) ??
      reach({ ...server, port: server.port || 22 }, hop, signal));
    return await logIn(server, stream, attempt, deadline, signal);
  } finally {
    deadline.stop();
  }
}

function logIn(
  server: SSHServer,
  stream: Awaited<ReturnType<typeof reach>>,
  attempt: Attempt,
  deadline: Deadline,
  signal: AbortSignal,
): Promise<Client> {
  const { promise, resolve, reject } = Promise.withResolvers<Client>();
  const client = new ssh2.Client();
  const failed = new AbortController();
  const fail = (error: unknown) => {
    reject(error);
    failed.abort(error);
    stream.destroy();
  };
  const abandon = () => fail(signal.reason);
  signal.addEventListener('abort', abandon);
  let banners = 0;
  let hasLink = false;
  const show = (message: string) => {
    if (++banners > mostBanners) return;
    if (!hasLink && /https?:\/\//.test(message)) {
      hasLink = true;
      deadline.extend(timeForLink);
    }
    attempt.showBanner(withoutSequences(message.slice(0, longestBanner)), askingServer(server));
  };

  /** A server that lets somebody in no more for a while says so in place of its greeting. */
  let firstWords = '';
  const isRefusal = ({ message }: Error) =>
    firstWords !== '' && !serverVersion(client) && /before handshake|ECONNRESET/.test(message);

  client
    .on('ready', () => resolve(client))
    .on('error', (error) =>
      fail(isRefusal(error) ? namedFailure('refused_at_once', { theirWords: firstWords }) : error),
    )
    .on('close', () => fail(plainFailure('connection closed by the server before the login was complete')))
    .on('banner', show)
    .once('handshake', () => takeTurns(stream))
    .on('handshake', ({ kex, cs }) => {
      prepareKeys(client);
      allowLongPackets(client);
      attempt.log(`encrypted with ${kex}, ${cs.cipher}`);
    })
    .on('change password', () => fail(namedFailure('password_expired')));

  const checkHostKey = createHostKeyCheck(server);
  // Whoever still has a question before him can't answer it any more.
  const next = createLogin(server, { ...attempt, signal: failed.signal }, deadline, fail);
  client.connect({
    sock: stream,
    username: server.username,
    readyTimeout: 0,
    algorithms: { ...offered, serverHostKey: hostKeyAlgorithms(server.knownHostPublicKey) },
    // Not async, and without a result: the library would take a promise for consent.
    hostVerifier(key: Buffer, decide: (accepted: boolean) => void) {
      const failure = checkHostKey(key);
      if (!failure) attempt.log('the host key is the known one');
      // Also heard after the login, when a rekey brings another key.
      if (failure) client.emit('error', failure);
      decide(!failure);
    },
    authHandler(accepted: AuthenticationType[], partly: boolean, log: (method: AnyAuthMethod) => void) {
      next(accepted, partly).then((method) => {
        attempt.log(`login by ${method.type}`);
        log(method);
      }, fail);
    },
  });
  exchangeQuickly(client);
  const breakOff = (error: Error) => {
    client.emit('error', error);
    client.destroy();
  };
  guardChannels(client, breakOff);
  stream.on('data', () => {
    if (stream.writableLength > mostUnread || waitingPackets(client) > mostUnreadPackets)
      breakOff(createFailure('The server asks much and reads nothing.', { code: 'server_misbehaves' }));
  });
  stream.once('data', (data: Buffer) => {
    firstWords = firstWordsIn(data.toString('utf8', 0, longestRefusal));
  });
  onNotice(client, show);
  ignoreFurtherHostKeys(client);
  signOnce(client);
  return promise.finally(() => signal.removeEventListener('abort', abandon));
}

/** The first line, if it is for people. */
const firstWordsIn = (text: string): string =>
  /^\P{Cc}+(?=[\r\n]|$)/u.exec(withoutSequences(text).trim())?.[0] ?? '';

/** Old ones stand last, for switches and routers that never learned better. */
const offered: Algorithms = {
  // A packet of a few bytes could unpack into gigabytes.
  compress: ['none'],
  kex: {
    append: ['diffie-hellman-group14-sha1', 'diffie-hellman-group-exchange-sha1'],
    prepend: [],
    remove: [],
  },
  cipher: { append: ['aes256-cbc', 'aes128-cbc'], prepend: [], remove: [] },
};
