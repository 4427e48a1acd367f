// Acknowledgements, retransmission and priority lanes, over sockets that may break.

import { pieceHeaderSize, pieceKind, type Received } from '#contract/link.ts';
import { isOld, orderPatience } from '#platform/order.ts';
import { type Departure, LineSpeed } from './line-speed.ts';
import { joinContents, readPiece, writePiece } from './piece.ts';

/** What page and host have in common of a WebSocket. */
export interface LinkSocket {
  send(data: string | Uint8Array<ArrayBuffer>): void;
  /** Where it can be chosen whether to pack. */
  send(data: Uint8Array<ArrayBuffer>, options: { compress: boolean }): void;
}

export interface SendOptions {
  /** Messages of one lane arrive in their order, and don't wait for those of others. */
  lane?: string | undefined;
  /** Bytes that belong to it. Whoever gets them can wait. */
  follows?: Uint8Array | undefined;
  /** A message with the same key that has not begun to leave is dropped. */
  replaces?: string | undefined;
  /** Makes it an order, which may get too old. */
  onGivenUp?: (() => void) | undefined;
}

interface Message extends Pick<SendOptions, 'replaces' | 'onGivenUp'> {
  /** Null: there is nothing to tell any more. */
  write(): Uint8Array | null;
  size: number;
  /** By the wall clock: it goes on while the device sleeps. */
  since: number;
  /** Null until it begins to leave. */
  content: Uint8Array | null;
  /** Bytes of it that have left. */
  gone: number;
  /** Number of its first piece. */
  first: number;
  isGivenUp: boolean;
}

interface Lane {
  name: string;
  /** Bytes follow its messages: whoever gets these can wait. */
  canWait: boolean;
  messages: Message[];
  /**
   * In bytes: so much may leave before others have their turn, and though the line has all that it can take. The lane has a
   * new one once it was empty while there was room.
   */
  headStart: number;
}

interface Sent extends Departure {
  number: number;
  message: Message;
  lane: Lane;
  size: number;
}

/** In bytes: many keystrokes. */
const headStart = 4096;

const confirmEvery = { bytes: 4096, milliseconds: 1000 };

const nothing = new Uint8Array();

/**
 * One end of the link. It cuts messages into pieces, numbers these, and keeps each until the other end has confirmed it. So
 * each message arrives exactly once, whatever happens to the sockets, and none begins anew. The lanes take turns, and one
 * that was empty comes first: a keystroke waits for no file.
 */
export class MessageFlow<Outgoing extends object, Incoming> {
  /** Number of the last piece that has come. */
  received = 0;
  /** Size of what has not begun to leave (a text's length, near enough). Bytes that follow a message are left out. */
  waitingSize = 0;

  private readonly handle: (message: Incoming, follows: Uint8Array[]) => void;
  private socket: LinkSocket | null = null;
  /** In the order of their turns. */
  private lanes: Lane[] = [];
  private readonly replaceable = new Map<string, { message: Message; lane: Lane }>();
  private unconfirmed: Sent[] = [];
  private underway = 0;
  private sent = 0;
  private line = new LineSpeed();
  /** Unfinished messages, by the number of their first piece. */
  private readonly arriving = new Map<number, Uint8Array[]>();
  private lastArrival = 0;
  /** When an order was given up last, by the wall clock. 0 as soon as the other end has got a newer one. */
  private lapsedAt = 0;
  private handledSinceConfirmation = 0;
  private confirmationTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(handle: (message: Incoming, follows: Uint8Array[]) => void) {
    this.handle = handle;
  }

  get hasUnconfirmed(): boolean {
    return this.unconfirmed.length > 0;
  }

  /** Goes on over this socket, after both ends have told each other what they have. */
  attach(socket: LinkSocket, receivedThere: number): void {
    this.forget(receivedThere);
    this.takeBack();
    this.sent = receivedThere;
    if (this.lanes.some(({ messages }) => messages.some(isOldOrder))) this.giveUpOrders(true);
    this.socket = socket;
    this.line = new LineSpeed();
    this.sendWaiting();
  }

  detach(): void {
    this.socket = null;
    clearTimeout(this.confirmationTimer);
    this.confirmationTimer = undefined;
    this.handledSinceConfirmation = 0;
  }

  send(message: Outgoing, { follows, ...options }: SendOptions = {}): void {
    // Written at once: the caller may change the objects later.
    const text = JSON.stringify(message);
    const write = () => (follows ? joinContents([encode(`${text}\n`), follows]) : encode(text));
    this.enqueue(write, { ...options, size: follows ? 0 : text.length, canWait: follows !== undefined });
  }

  /** Asks for the message when its turn has come. Null: there is nothing to tell any more. */
  sendNewest(write: () => Outgoing | null): void {
    this.enqueue(
      () => {
        const message = write();
        return message && encode(JSON.stringify(message));
      },
      { size: 0, canWait: false },
    );
  }

  /**
   * One of them has become old, and the others build on it: half a command is another command. Whether the other end has got
   * those that have left, only a new socket tells.
   */
  private giveUpOrders(evenBegun = false): void {
    for (const lane of this.lanes) {
      lane.messages = lane.messages.filter((message) => {
        if (!message.onGivenUp || (message.content && !evenBegun)) return true;
        message.isGivenUp = true;
        this.lapse(message.onGivenUp);
        message.onGivenUp = undefined;
        if (!message.content) this.waitingSize -= message.size;
        // What the other end has of it goes, too.
        return message.gone > 0;
      });
    }
  }

  /** Takes what has come from the current socket. */
  receive(data: string | Uint8Array): void {
    if (typeof data === 'string') {
      const { upTo, held } = JSON.parse(data) as Received;
      this.forget(upTo, held);
      this.sendWaiting();
      return;
    }
    const { kind, number, first, content } = readPiece(data);
    if (number <= this.received) return;
    if (number !== this.received + 1) throw new Error(`Piece ${this.received + 1} of the link is missing.`);
    this.received = number;
    this.confirmSoon(data.length);
    const contents = this.arriving.get(first) ?? [];
    contents.push(content);
    if (kind === pieceKind.more) this.arriving.set(first, contents);
    else this.arriving.delete(first);
    if (kind === pieceKind.last) this.handle(...readMessage<Incoming>(contents));
  }

  private lapse(onGivenUp: () => void): void {
    this.lapsedAt = Date.now();
    onGivenUp();
  }

  private enqueue(
    write: Message['write'],
    { lane: name = '', canWait, size, replaces, onGivenUp }: SendOptions & { size: number; canWait: boolean },
  ): void {
    // It may build on what has just lapsed, as a command in the folder that another one should have gone to.
    if (onGivenUp && !this.socket && !isOld(this.lapsedAt)) {
      this.lapse(onGivenUp);
      return;
    }
    const message: Message = {
      write,
      size,
      replaces,
      onGivenUp,
      since: Date.now(),
      content: null,
      gone: 0,
      first: 0,
      isGivenUp: false,
    };
    const lane = this.lanes.find((each) => each.name === name) ?? this.open(name, canWait);
    if (replaces !== undefined) {
      const earlier = this.replaceable.get(replaces);
      if (earlier) {
        earlier.lane.messages.splice(earlier.lane.messages.lastIndexOf(earlier.message), 1);
        this.waitingSize -= earlier.message.size;
      }
      this.replaceable.set(replaces, { message, lane });
    }
    lane.messages.push(message);
    this.waitingSize += size;
    this.sendWaiting();
    if (!onGivenUp) return;
    setTimeout(() => {
      // Over a socket that is slow it is still on its way.
      if (!this.socket && message.onGivenUp && !message.content) this.giveUpOrders();
    }, orderPatience);
  }

  private open(name: string, canWait: boolean): Lane {
    const lane = { name, canWait, messages: [], headStart: canWait ? 0 : headStart };
    if (canWait) this.lanes.push(lane);
    else this.lanes.unshift(lane);
    return lane;
  }

  /** What has left and not arrived waits again, as if it had never left: the next line may be another one. */
  private takeBack(): void {
    for (const { message, lane, size } of this.unconfirmed.reverse()) {
      message.gone -= size;
      const { messages } =
        this.lanes.find(({ name }) => name === lane.name) ?? this.open(lane.name, lane.canWait);
      if (messages[0] !== message) messages.unshift(message);
    }
    this.unconfirmed = [];
    this.underway = 0;
    // Else what is typed behind a long paste would wait for each of the files.
    this.lanes.sort((one, other) => Number(one.canWait) - Number(other.canWait));
  }

  private sendWaiting(): void {
    while (this.socket) {
      const hasRoom = this.underway < this.line.limit;
      // Not before: who floods the line would have a head start again at once.
      if (hasRoom) this.lanes = this.lanes.filter(({ messages }) => messages.length > 0);
      const next = this.lanes.findIndex(
        (each) => each.messages.length > 0 && (hasRoom || each.headStart > 0),
      );
      const lane = this.lanes[next];
      if (!lane) return;
      lane.headStart -= this.sendSome(lane, this.socket);
      if (lane.headStart <= 0) this.lanes.push(...this.lanes.splice(next, 1));
    }
  }

  /** A piece of a long message, or as much of short ones. Gives its size. */
  private sendSome(lane: Lane, socket: LinkSocket): number {
    const { pieceSize } = this.line;
    let size = 0;
    for (let [message] = lane.messages; message && size < pieceSize; [message] = lane.messages) {
      if (!message.content) this.begin(message);
      const { isGivenUp, gone } = message;
      const piece = isGivenUp ? nothing : (message.content ?? nothing).subarray(gone, gone + pieceSize);
      size += piece.length;
      const isLast = isGivenUp || gone + piece.length === (message.content ?? nothing).length;
      if (isLast) lane.messages.shift();
      if (message.content) this.leave(message, lane, isLast, piece, socket);
    }
    return size;
  }

  private begin(message: Message): void {
    this.waitingSize -= message.size;
    if (message.replaces !== undefined) this.replaceable.delete(message.replaces);
    message.content = message.write();
  }

  private leave(
    message: Message,
    lane: Lane,
    isLast: boolean,
    content: Uint8Array,
    socket: LinkSocket,
  ): void {
    this.sent += 1;
    if (message.gone === 0) message.first = this.sent;
    message.gone += content.length;
    const kind = message.isGivenUp ? pieceKind.givenUp : isLast ? pieceKind.last : pieceKind.more;
    const piece = writePiece({ kind, number: this.sent, first: message.first, content });
    this.underway += piece.length;
    this.unconfirmed.push({
      ...this.line.leave(this.underway),
      number: this.sent,
      message,
      lane,
      size: content.length,
    });
    socket.send(piece, { compress: this.line.isSlow });
  }

  /** `held`: see `Received`. Without it, nobody knows how long they were underway. */
  private forget(upTo: number, held?: number): void {
    const count = this.unconfirmed.findLastIndex(({ number }) => number <= upTo) + 1;
    const confirmed = this.unconfirmed.splice(0, count);
    const size = confirmed.reduce((sum, piece) => sum + piece.size + pieceHeaderSize, 0);
    this.underway -= size;
    if (confirmed.some(({ message }) => message.onGivenUp && message.since >= this.lapsedAt))
      this.lapsedAt = 0;
    const last = confirmed.at(-1);
    if (last && held !== undefined) this.line.arrived(size, last, held);
  }

  private confirmSoon(size: number): void {
    this.lastArrival = performance.now();
    this.handledSinceConfirmation += size;
    if (this.handledSinceConfirmation >= confirmEvery.bytes) this.confirm();
    else this.confirmationTimer ??= setTimeout(() => this.confirm(), confirmEvery.milliseconds);
  }

  private confirm(): void {
    clearTimeout(this.confirmationTimer);
    this.confirmationTimer = undefined;
    this.handledSinceConfirmation = 0;
    const held = Math.round(performance.now() - this.lastArrival);
    this.socket?.send(JSON.stringify({ upTo: this.received, held } satisfies Received));
  }
}

const isOldOrder = ({ onGivenUp, since }: Message): boolean => onGivenUp !== undefined && isOld(since);

function readMessage<Incoming>(contents: Uint8Array[]): [Incoming, Uint8Array[]] {
  // JSON has no line feed within a text.
  const end = contents.findIndex((content) => content.includes(lineFeed));
  const last = contents[end];
  if (!last) return [JSON.parse(decode(contents)), []];
  const at = last.indexOf(lineFeed);
  const message = [...contents.slice(0, end), last.subarray(0, at)];
  return [JSON.parse(decode(message)), [last.subarray(at + 1), ...contents.slice(end + 1)]];
}

const lineFeed = 10;
const encode = (text: string): Uint8Array => new TextEncoder().encode(text);
const decode = (contents: Uint8Array[]): string =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(joinContents(contents));
