import type { Duplex } from 'node:stream';
import { createFailure } from '#contract/failure.ts';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { createTelnetProtocol } from './telnet-protocol.ts';
import type { TerminalLine } from './terminal-line.ts';

/** As for a shell: how much may arrive before the terminal has taken it. */
const window = 256 * 1024;

/** Far more than ever waits for a slow line. */
const mostUnread = 32 * 1024 * 1024;

export function createTelnetLine(stream: Duplex, size: TerminalSize): TerminalLine {
  const telnet = createTelnetProtocol(size, (answer) => answers.push(answer));
  /** One piece of what arrives may ask ten thousand things. */
  let answers: Buffer[] = [];
  let reader: ((bytes: Buffer) => void) | null = null;
  let untaken = 0;

  function send(data: Buffer) {
    if (stream.writableLength < mostUnread) stream.write(data);
    else
      stream.destroy(createFailure('The server asks much and reads nothing.', { code: 'server_misbehaves' }));
  }
  function sendAnswers() {
    if (answers.length) send(Buffer.concat(answers));
    answers = [];
  }
  const show = (bytes: Buffer) => {
    untaken += bytes.length;
    if (untaken >= window) stream.pause();
    reader?.(bytes);
  };
  stream.on('data', (data: Buffer) => {
    const text = telnet.receive(data);
    sendAnswers();
    if (text.length) show(text);
  });
  stream.pause();

  return {
    read(listener) {
      reader = listener;
      if (listener) stream.resume();
      else stream.pause();
    },
    write(bytes) {
      if (!stream.writable) return;
      send(telnet.encode(bytes));
      if (!telnet.serverEchoes()) show(localEcho(bytes));
    },
    resize(next) {
      telnet.resize(next);
      sendAnswers();
    },
    taken(bytes) {
      untaken -= bytes;
      if (untaken < window / 2 && reader && stream.isPaused()) stream.resume();
    },
  };
}

const localEcho = (bytes: Buffer) =>
  Buffer.from(bytes.toString('latin1').replaceAll('\r', '\r\n').replaceAll('\x7f', '\b \b'), 'latin1');
