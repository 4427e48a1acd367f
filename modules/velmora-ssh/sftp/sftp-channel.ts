import { failureWords } from '#contract/failure.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { openWithWindow, sendTogether } from '#modules/velmora-ssh/connection/ssh2-internals.ts';
import { createPacketReader, encodePacket, type Field, type Fields, readFields } from './packet.ts';

/** SFTP's requests and their answers, over a channel of a connection. */
export interface SFTPChannel {
  /** What the server can do beyond the protocol. */
  readonly extensions: ReadonlySet<string>;
  isOpen(): boolean;
  /** Many may be under way at once. Rejects with a `StatusError` when the server refuses. */
  request(type: number, ...fields: Field[]): Promise<Fields>;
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
const noSFTP = 'The server gives no access to files (SFTP).';
const request = { init: 1 } as const;
const answer = { version: 2, status: 101 } as const;

export async function openSFTPChannel(connection: Connection): Promise<SFTPChannel> {
  const { client } = connection;
  let grant: (bytes: number) => void = () => {};
  const channel = await connection.openChannel(async () => {
    const opened = await openWithWindow(client, window, (done) =>
      client.subsys('sftp', (error, stream) => done(error && explainRefusal(error), stream)),
    );
    grant = opened.grant;
    return opened.channel;
  });

  const waiting = new Map<number, { resolve(fields: Fields): void; reject(error: Error): void }>();
  const version = Promise.withResolvers<Fields>();
  let nextId = 0;
  let open = true;
  const fail = (error: Error) => {
    open = false;
    version.reject(error);
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  };

  const readPackets = createPacketReader((packet) => {
    const fields = readFields(packet);
    const type = fields.byte();
    if (type === answer.version) return version.resolve(fields);
    const id = fields.uint32();
    const asked = waiting.get(id);
    waiting.delete(id);
    const status = type === answer.status ? fields.uint32() : 0;
    if (status === 0) asked?.resolve(fields);
    else asked?.reject(new StatusError(status, fields.isAtEnd() ? '' : fields.bytes().toString()));
  });
  let received = 0;
  channel.on('data', (piece: Buffer) => {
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
  let reason = noSFTP;
  channel.on('error', fail).on('close', () => fail(new Error(reason)));

  channel.write(encodePacket(request.init, [3]));
  const extensions = readExtensions(await version.promise);
  reason = failureWords.connectionClosed;

  return {
    extensions,
    isOpen: () => open,
    request(type, ...fields) {
      if (!open) return Promise.reject(new Error(failureWords.connectionClosed));
      const id = nextId;
      nextId = (nextId + 1) >>> 0;
      const asked = Promise.withResolvers<Fields>();
      waiting.set(id, asked);
      sendTogether(client);
      channel.write(encodePacket(type, [id, ...fields]));
      return asked.promise;
    },
  };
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

/** A refused channel keeps its error, from which the connection learns how many the server allows. */
const explainRefusal = (error: Error) => (/subsystem/.test(error.message) ? new Error(noSFTP) : error);
