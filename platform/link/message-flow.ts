import { frameKind, framePayloadLimit, type Numbered, type Received } from '#contract/link.ts';
import { createFrame, type Frame, numberFrame, readFrame } from './binary-frame.ts';
import { ArrivedFiles, type FileContent } from './file-content.ts';

/** What page and host have in common of a WebSocket. */
export interface LinkSocket {
  send(data: string | Uint8Array<ArrayBuffer>): void;
}

type Unnumbered<Message> = Message extends unknown ? Omit<Message, 'seq'> : never;

export interface SendOptions {
  /** Go ahead of the message, and let others overtake both. */
  files?: FileContent[];
  /** A message with the same key that could not leave yet is dropped. */
  replaces?: string | undefined;
  /** Called when the message leaves for the first time. */
  onNumbered?: (seq: number) => void;
}

interface Waiting extends Omit<SendOptions, 'files'> {
  /** JSON without its number, or a frame with room for it. */
  data: string | Uint8Array<ArrayBuffer>;
  isFile?: boolean;
}

interface Sent {
  seq: number;
  data: string | Uint8Array<ArrayBuffer>;
  isFile: boolean;
}

/** What may be on its way, in bytes (a text's length, near enough). The rest waits, so that it can still be replaced. */
const unconfirmedLimit = 2_097_152;
/** The same for files: a keystroke has to wait for this much at most. */
const unconfirmedFileLimit = 524_288;

const confirmEvery = { bytes: 262_144, milliseconds: 1000 };

/**
 * One end of the link. It numbers what it sends and keeps it until the other end has confirmed it, so that every
 * message arrives exactly once and in order, whatever happens to the sockets.
 */
export class MessageFlow<Outgoing extends Numbered, Incoming extends Numbered> {
  /** Number of the last message that was handled here. */
  received = 0;
  /** Size of what could not leave yet, files left out. */
  waitingSize = 0;
  readonly files = new ArrivedFiles();

  private readonly handle: (message: Incoming) => void;
  private readonly handleOutput: (frame: Frame) => void;
  private socket: LinkSocket | null = null;
  private waiting: Waiting[] = [];
  private readonly replaceable = new Map<string, Waiting>();
  private waitingFiles: Waiting[] = [];
  private unconfirmed: Sent[] = [];
  private unconfirmedSize = 0;
  private unconfirmedFileSize = 0;
  private sent = 0;
  private handledSinceConfirmation = 0;
  private confirmationTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(handle: (message: Incoming) => void, handleOutput: (frame: Frame) => void = () => {}) {
    this.handle = handle;
    this.handleOutput = handleOutput;
  }

  get hasUnconfirmed(): boolean {
    return this.unconfirmed.length > 0;
  }

  /** Goes on over this socket, after both ends have told each other what they have. */
  attach(socket: LinkSocket, receivedThere: number): void {
    this.forget(receivedThere);
    this.socket = socket;
    for (const { data } of this.unconfirmed) socket.send(data);
    this.sendWaiting();
  }

  detach(): void {
    this.socket = null;
    clearTimeout(this.confirmationTimer);
    this.confirmationTimer = undefined;
    this.handledSinceConfirmation = 0;
  }

  send(message: Unnumbered<Outgoing>, { files, ...options }: SendOptions = {}): void {
    // Written at once: the caller may change the objects later.
    const data = JSON.stringify(message);
    if (!files?.length) {
      this.enqueue({ data, ...options });
      return;
    }
    for (const { channel, bytes } of files) {
      let start = 0;
      do {
        const piece = bytes.subarray(start, start + framePayloadLimit);
        this.waitingFiles.push({ data: createFrame(frameKind.bytes, channel, piece), isFile: true });
        start += framePayloadLimit;
      } while (start < bytes.length);
    }
    this.waitingFiles.push({ data, isFile: true, ...options });
    this.sendWaiting();
  }

  sendOutput(channel: number, text: string): void {
    let rest: Uint8Array = new TextEncoder().encode(text);
    while (rest.length > framePayloadLimit) {
      let end = framePayloadLimit;
      while (isInsideCharacter(rest[end])) end -= 1;
      this.enqueue({ data: createFrame(frameKind.output, channel, rest.subarray(0, end)) });
      rest = rest.subarray(end);
    }
    this.enqueue({ data: createFrame(frameKind.output, channel, rest) });
  }

  /** Takes a message from the current socket. */
  receive(data: string | Uint8Array): void {
    const message = typeof data === 'string' ? (JSON.parse(data) as Incoming | Received) : readFrame(data);
    if ('type' in message && message.type === 'received') {
      this.forget((message as Received).upTo);
      this.sendWaiting();
      return;
    }
    const { seq } = message as Numbered;
    if (seq <= this.received) return;
    if (seq !== this.received + 1) throw new Error(`Message ${this.received + 1} of the link is missing.`);
    this.received = seq;
    this.confirmSoon(data.length);
    if (!('payload' in message)) this.handle(message as Incoming);
    else if (message.kind === frameKind.bytes) this.files.add(message.channel, message.payload);
    else this.handleOutput(message);
  }

  private enqueue(message: Waiting): void {
    if (message.replaces !== undefined) {
      const earlier = this.replaceable.get(message.replaces);
      if (earlier) {
        this.waiting.splice(this.waiting.lastIndexOf(earlier), 1);
        this.waitingSize -= earlier.data.length;
      }
      this.replaceable.set(message.replaces, message);
    }
    this.waitingSize += message.data.length;
    this.waiting.push(message);
    this.sendWaiting();
  }

  private sendWaiting(): void {
    while (this.socket && this.unconfirmedSize < unconfirmedLimit) {
      const next = this.waiting.shift();
      if (next) {
        this.waitingSize -= next.data.length;
        if (next.replaces !== undefined) this.replaceable.delete(next.replaces);
        this.leave(next, this.socket);
        continue;
      }
      const file = this.unconfirmedFileSize < unconfirmedFileLimit ? this.waitingFiles.shift() : undefined;
      if (!file) return;
      this.leave(file, this.socket);
    }
  }

  private leave({ data, isFile = false, onNumbered }: Waiting, socket: LinkSocket): void {
    this.sent += 1;
    const seq = this.sent;
    if (typeof data === 'string') data = `{"seq":${seq},${data.slice(1)}`;
    else numberFrame(data, seq);
    this.unconfirmed.push({ seq, data, isFile });
    this.unconfirmedSize += data.length;
    if (isFile) this.unconfirmedFileSize += data.length;
    socket.send(data);
    onNumbered?.(seq);
  }

  private forget(upTo: number): void {
    let count = 0;
    for (const { seq, data, isFile } of this.unconfirmed) {
      if (seq > upTo) break;
      count += 1;
      this.unconfirmedSize -= data.length;
      if (isFile) this.unconfirmedFileSize -= data.length;
    }
    this.unconfirmed.splice(0, count);
  }

  private confirmSoon(size: number): void {
    this.handledSinceConfirmation += size;
    if (this.handledSinceConfirmation >= confirmEvery.bytes) this.confirm();
    else this.confirmationTimer ??= setTimeout(() => this.confirm(), confirmEvery.milliseconds);
  }

  private confirm(): void {
    clearTimeout(this.confirmationTimer);
    this.confirmationTimer = undefined;
    this.handledSinceConfirmation = 0;
    this.socket?.send(JSON.stringify({ type: 'received', upTo: this.received } satisfies Received));
  }
}

/** In UTF-8 all bytes of a character but the first begin with the bits 10. */
const isInsideCharacter = (byte: number | undefined) => byte !== undefined && (byte & 0xc0) === 0x80;
