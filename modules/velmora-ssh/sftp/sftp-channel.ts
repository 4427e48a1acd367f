import { failureWords, namedFailure } from '#contract/failure.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { openWithWindow, terminate } from '#modules/velmora-ssh/connection/ssh2-internals.ts';
import { losesFirstLine } from '#modules/velmora-ssh/start-reader.ts';
import { createPacketReader, encodePacket, type Field, type Fields, readFields } from './packet.ts';

/** SFTP's requests and their answers, over a channel of a connection. */
export interface SFTPChannel {
  /** What the server can do beyond the protocol. */
  readonly extensions: ReadonlySet<string>;
  isOpen(): boolean;
  /**
   * Many may be under way at once. Rejects with a `StatusError` when the server refuses. When it falls silent, the
   * channel breaks.
   */
  request(type: number, ...fields: Field[]): Promise<Fields>;
  /** For what may keep the server busy for as long as it likes. */
  requestWork(type: number, ...fields: Field[]): Promise<Fields>;
  /** The channel is still needed after this work, which goes another way. */
  keepDuring<Value>(work: () => Promise<Value>): Promise<Value>;
}

export class StatusError extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export const endOfFile = 1;
export const permissionDenied = 3;

/** The library's own 2 MB would slow every download over a long round trip. Open requests bound the memory. */
const window = 32 * 1024 * 1024;
const request = { init: 1, close: 4, write: 6 } as const;
const answer = { version: 2, status: 101, handle: 102 } as const;

/** Milliseconds of silence. A cold disk takes its time, but nobody looks at a list that stands still for longer. */
const patience = 30_000;
/** A block has to get through a slow line before it can be answered. */
const patienceWithWrites = 4 * patience;
/** Milliseconds, after which the user's start-up files may have asked something. */
const timeToGreet = 3000;
/** Milliseconds without a request, after which the channel rests: the next one of the same work comes sooner. */
const timeToRest = 1000;

export async function openSFTPChannel(connection: Connection, waits = true): Promise<SFTPChannel> {
  const { client } = connection;
  let grant: (bytes: number) => void = () => {};
  const channel = await connection
    .openChannel(async () => {
      const opened = await openWithWindow(client, window, (done) => client.subsys('sftp', done));
      grant = opened.grant;
      return opened.channel;
    }, waits)
    .catch((error) => {
      throw /subsystem/.test(error.message) ? namedFailure('no_sftp') : error;
    });

  const waiting = new Map<number, Waiting>();
  const version = Promise.withResolvers<Fields>();
  let nextId = 0;
  let open = true;
  let openFiles = 0;
  /** That go another way. */
  let works = 0;
  let release = () => {};
  const fail = (error: Error) => {
    open = false;
    forgetShortage();
    clearTimeout(silence);
    version.reject(error);
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  };

  let isGreeted = false;
  let heardAt = performance.now();
  const hear = () => {
    heardAt = performance.now();
    silence.refresh();
  };
  const silence = setTimeout(() => {
    if (isGreeted && waiting.size === 0) return;
    const longest = Math.max(patience, ...Array.from(waiting.values(), (each) => each.longestSilence));
    if (performance.now() - heardAt < longest) return void silence.refresh();
    fail(new Error('Timed out: the server gave no answer about its files.'));
    terminate(client, channel);
    channel.close();
  }, patience);

  // Some servers allow but two channels, and one of them is the terminal's.
  const forgetShortage = connection.onShortage(() => {
    if (!isGreeted || waiting.size > 0 || openFiles + works > 0 || performance.now() - heardAt < timeToRest)
      return;
    fail(new Error(failureWords.connectionClosed));
    channel.close();
  });

  const readPackets = createPacketReader((packet) => {
    const fields = readFields(packet);
    const type = fields.byte();
    if (type === answer.version) return version.resolve(fields);
    const id = fields.uint32();
    const asked = waiting.get(id);
    waiting.delete(id);
    if (asked && type === answer.handle) openFiles++;
    const status = type === answer.status ? fields.uint32() : 0;
    if (status === 0) asked?.resolve(fields);
    else asked?.reject(new StatusError(status, fields.isAtEnd() ? '' : fields.bytes().toString()));
  });
  let received = 0;
  channel.on('data', (piece: Buffer) => {
    hear();
    received += piece.length;
    if (received > window / 8) {
      grant(received);
      received = 0;
    }
    try {
      readPackets(piece);
    } catch (error) {
      fail(error as Error);
      channel.close();
    }
  });
  channel.stderr.resume();
  // A server that lacks the program for it ends the channel at once.
  let reason = namedFailure('no_sftp');
  channel.on('error', fail).on('close', () => fail(reason));

  const greet = () => channel.write(encodePacket(request.init, [3]));
  greet();
  const question = setTimeout(async () => {
    if (!(await losesFirstLine(connection).catch(() => false)) || isGreeted || !open) return;
    // It still waits for the end of that line.
    channel.write('\n');
    greet();
  }, timeToGreet);
  const extensions = readExtensions(await version.promise.finally(() => clearTimeout(question)));
  isGreeted = true;
  reason = new Error(failureWords.connectionClosed);

  const send = (type: number, fields: Field[], longestSilence: number): Promise<Fields> => {
    if (!open) return Promise.reject(new Error(failureWords.connectionClosed));
    if (waiting.size === 0) hear();
    if (type === request.close) openFiles--;
    const id = nextId;
    nextId = (nextId + 1) >>> 0;
    const asked = Promise.withResolvers<Fields>();
    waiting.set(id, { ...asked, longestSilence });
    channel.write(encodePacket(type, [id, ...fields]));
    return asked.promise;
  };
  return {
    extensions,
    isOpen: () => open,
    request: (type, ...fields) => send(type, fields, type === request.write ? patienceWithWrites : patience),
    requestWork: (type, ...fields) => send(type, fields, Number.POSITIVE_INFINITY),
    keepDuring(work) {
      if (works++ === 0) release = connection.holdChannel();
      return work().finally(() => {
        if (--works === 0) release();
        hear();
      });
    },
  };
}

interface Waiting {
  resolve(fields: Fields): void;
  reject(error: Error): void;
  longestSilence: number;
}

function readExtensions(greeting: Fields): Set<string> {
  const extensions = new Set<string>();
  try {
    greeting.uint32();
    while (!greeting.isAtEnd()) {
      extensions.add(greeting.bytes().toString());
      greeting.bytes(); // its version: each has only one
    }
  } catch {
    // Without the rest the server can do less, and files still work.
  }
  return extensions;
}
