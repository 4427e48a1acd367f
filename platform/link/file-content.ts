import type { HostServices } from '#contract/host-services.ts';
import { type BytesReference, framePayloadLimit } from '#contract/link.ts';

/** Bytes that travel in frames of their own, ahead of the message that they belong to. */
export interface FileContent {
  channel: number;
  bytes: Uint8Array;
}

type CallName = {
  [Service in keyof HostServices]: `${Service}.${keyof HostServices[Service] & string}`;
}[keyof HostServices];

/** Calls that hand over whole files or long records. Any other argument stays in its message, and so keeps its place in the order. */
const callsWithFiles: ReadonlySet<string> = new Set<CallName>([
  'files.writeText',
  'VelmoraSSH.writeSFTPFile',
  'logic.call',
]);

let lastChannel = 0;

/** Puts a reference in the place of bytes, and of what is long. `json`: the value's own, if it is an object. */
export function detachFile(
  value: unknown,
  json: string | undefined,
): { value: unknown; files: FileContent[] } {
  const detach = (bytes: Uint8Array, as: BytesReference['as']) => {
    lastChannel += 1;
    const reference: BytesReference = { $bytes: lastChannel, as };
    return { value: reference, files: [{ channel: lastChannel, bytes }] };
  };
  if (value instanceof Uint8Array) return detach(value, 'bytes');
  const text = typeof value === 'string' ? value : json;
  if (text === undefined || text.length <= framePayloadLimit) return { value, files: [] };
  return detach(new TextEncoder().encode(text), typeof value === 'string' ? 'text' : 'json');
}

export function detachArguments(
  call: { service: string; name: string },
  args: unknown[],
): { values: unknown[]; files: FileContent[] } {
  const mayWait = callsWithFiles.has(`${call.service}.${call.name}`);
  const detached = args.map((value) => {
    if (!mayWait && !(value instanceof Uint8Array)) return { value, files: [] };
    return detachFile(value, isRecord(value) ? JSON.stringify(value) : undefined);
  });
  return { values: detached.map(({ value }) => value), files: detached.flatMap(({ files }) => files) };
}

/** What JSON writes with fields or as a list. */
export const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !(value instanceof Uint8Array);

/** Collects the frames that have come in until their message asks for them. */
export class ArrivedFiles {
  private readonly pieces = new Map<number, Uint8Array[]>();

  add(channel: number, piece: Uint8Array): void {
    const pieces = this.pieces.get(channel);
    // Copied, so that it doesn't keep the whole buffer of the socket. `slice` would not copy a Buffer.
    const copy = new Uint8Array(piece);
    if (pieces) pieces.push(copy);
    else this.pieces.set(channel, [copy]);
  }

  /** The value itself, or what it stands for. `parse` may take its time. */
  resolve(value: unknown, parse: (pieces: Uint8Array[]) => unknown = parseAtOnce): unknown {
    const reference = value as BytesReference | null | undefined;
    const pieces = typeof value === 'object' ? this.pieces.get(reference?.$bytes as number) : undefined;
    if (!reference || !pieces) return value;
    this.pieces.delete(reference.$bytes);
    if (reference.as === 'json') return parse(pieces);
    return reference.as === 'bytes' ? join(pieces) : textOf(pieces);
  }
}

const textOf = (pieces: Uint8Array[]): string =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(join(pieces));
const parseAtOnce = (pieces: Uint8Array[]): unknown => JSON.parse(textOf(pieces));

function join(pieces: Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(pieces.reduce((size, piece) => size + piece.length, 0));
  let offset = 0;
  for (const piece of pieces) {
    bytes.set(piece, offset);
    offset += piece.length;
  }
  return bytes;
}
