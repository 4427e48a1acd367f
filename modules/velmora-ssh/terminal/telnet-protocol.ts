import type { TerminalSize } from '#contract/terminal-size.ts';

const command = { end: 240, begin: 250, will: 251, wont: 252, do: 253, dont: 254, escape: 255 } as const;
const option = { binary: 0, echo: 1, suppressGoAhead: 3, terminalType: 24, windowSize: 31 } as const;

const accepted: readonly number[] = [option.binary, option.echo, option.suppressGoAhead];
const offered: readonly number[] = [
  option.binary,
  option.suppressGoAhead,
  option.terminalType,
  option.windowSize,
];

/** The ones we know have a few bytes. */
const longestCommand = 1024;

/** Telnet as RFC 854 and the option RFCs have it. It answers the server's wishes and has none of its own. */
export interface TelnetProtocol {
  /** Takes what arrives and gives back the text in it. */
  receive(data: Buffer): Buffer;
  /** The form in which typed text travels. */
  encode(text: Buffer): Buffer;
  resize(size: TerminalSize): void;
  /** Whether the server shows what is typed. Else the terminal has to. */
  serverEchoes(): boolean;
}

export function createTelnetProtocol(size: TerminalSize, send: (data: Buffer) => void): TelnetProtocol {
  const theirs = new Set<number>();
  const ours = new Set<number>();
  let rest: Buffer = Buffer.alloc(0);
  /** A command has become longer than any that we know: what follows is dropped up to its end. */
  let isDropping = false;
  let afterReturn = false;

  function receive(data: Buffer): Buffer {
    const input = rest.length ? Buffer.concat([rest, data]) : data;
    const text = Buffer.allocUnsafe(input.length);
    let length = 0;
    let place = 0;
    if (isDropping) {
      place = endOfDetail(input, 0);
      isDropping = place < 0;
      if (isDropping) place = input.length - (endsHalfway(input) ? 1 : 0);
    }
    while (place < input.length) {
      const byte = input[place] as number;
      if (byte === command.escape) {
        const end = endOfCommand(input, place);
        if (end < 0) break;
        if (input[place + 1] === command.escape) text[length++] = byte;
        else obey(input.subarray(place + 1, end));
        place = end;
        continue;
      }
      // A carriage return that stands alone is sent with a zero after it.
      if (byte || !afterReturn || theirs.has(option.binary)) text[length++] = byte;
      afterReturn = byte === 13;
      place++;
    }
    // Copied: the socket uses its buffers again.
    rest = Buffer.from(input.subarray(place));
    if (rest.length > longestCommand) {
      isDropping = true;
      rest = rest.subarray(rest.length - (endsHalfway(rest) ? 1 : 0));
    }
    return text.subarray(0, length);
  }

  function obey([verb, name = 0, detail]: Buffer) {
    if (verb === command.will || verb === command.wont) {
      agree(theirs, name, verb === command.will, accepted, command.do, command.dont);
    } else if (verb === command.do || verb === command.dont) {
      const isNew = agree(ours, name, verb === command.do, offered, command.will, command.wont);
      if (isNew && name === option.windowSize) sendSize();
    } else if (verb === command.begin && name === option.terminalType && detail === 1) {
      sendDetail(option.terminalType, Buffer.from('\0xterm-256color'));
    }
  }

  /** Answers only what changes something, or two polite sides would never stop. */
  function agree(
    state: Set<number>,
    name: number,
    wanted: boolean,
    possible: readonly number[],
    yes: number,
    no: number,
  ): boolean {
    if (!wanted) {
      if (state.delete(name)) send(Buffer.from([command.escape, no, name]));
      return false;
    }
    if (state.has(name)) return false;
    const isPossible = possible.includes(name);
    if (isPossible) state.add(name);
    send(Buffer.from([command.escape, isPossible ? yes : no, name]));
    return isPossible;
  }

  function sendDetail(name: number, detail: Buffer) {
    send(
      Buffer.concat([
        Buffer.from([command.escape, command.begin, name]),
        doubleEscapes(detail),
        Buffer.from([command.escape, command.end]),
      ]),
    );
  }

  function sendSize() {
    const { cols, rows } = size;
    sendDetail(option.windowSize, Buffer.from([cols >> 8, cols & 255, rows >> 8, rows & 255]));
  }

  return {
    receive,
    encode(text) {
      const escaped = doubleEscapes(text);
      return ours.has(option.binary) ? escaped : replaceByte(escaped, 13, [13, 0]);
    },
    resize(next) {
      size = next;
      if (ours.has(option.windowSize)) sendSize();
    },
    serverEchoes: () => theirs.has(option.echo),
  };
}

/** The place behind a command that begins at `start`; -1 while its end hasn't come. */
function endOfCommand(data: Buffer, start: number): number {
  const verb = data[start + 1];
  if (verb === undefined) return -1;
  if (verb >= command.will && verb <= command.dont) return data.length > start + 2 ? start + 3 : -1;
  if (verb !== command.begin) return start + 2;
  return endOfDetail(data, start + 2);
}

/** The place behind the end of an option's details, in which an escape stands twice; -1 while it hasn't come. */
function endOfDetail(data: Buffer, start: number): number {
  for (let place = start; ; place += 2) {
    place = data.indexOf(command.escape, place);
    if (place < 0 || place + 1 >= data.length) return -1;
    if (data[place + 1] === command.end) return place + 2;
  }
}

/** Whether the last byte is an escape whose meaning comes with the next one. */
function endsHalfway(data: Buffer): boolean {
  let escapes = 0;
  while (data[data.length - 1 - escapes] === command.escape) escapes++;
  return escapes % 2 === 1;
}

const doubleEscapes = (data: Buffer) => replaceByte(data, command.escape, [command.escape, command.escape]);

function replaceByte(data: Buffer, byte: number, replacement: number[]): Buffer {
  return data.includes(byte)
    ? Buffer.from([...data].flatMap((each) => (each === byte ? replacement : [each])))
    : data;
}
