// For tests: an SSH server that can be told what no real one does on demand.

import type { AddressInfo } from 'node:net';
import ssh2, { type AuthContext, type Connection, type KeyboardAuthContext, type ServerChannel } from 'ssh2';

export interface ScriptedServer {
  port: number;
  /** Each login tried, in order, such as "none" or "password pw-1". */
  logins: string[];
  /** Shows another host key from now on and begins a rekey with every client. */
  changeHostKey(): void;
  close(): void;
}

export interface Script {
  /** Answers each login. */
  judge?(login: AuthContext): void;
  banner?: string;
  /** Channels that may be open at a time. */
  channelLimit?: number;
  hasPTY?: boolean;
  hasShell?: boolean;
  hasFiles?: boolean;
  hasCommands?: boolean;
  /** Runs a command, or "sftp", in place of the usual answer. */
  run?(channel: ServerChannel, command: string): void;
  /** Gets hold of each connection before it says a word. */
  meddle?(inside: ServerInside, connection: Connection): void;
}

/** The library's own side of a connection, which can be made to break every rule. */
export interface ServerInside {
  _hostKeys: Record<string, unknown>;
  rekey(): void;
  channelOpenConfirm(remote: number, local: number, window: number, packetSize: number): void;
  channelData(channel: number, data: Buffer): void;
  channelClose(channel: number): void;
  _cipher: { allocPacket(length: number): Buffer; encrypt(packet: Buffer): void };
  _handlers: { GLOBAL_REQUEST(protocol: unknown, name: string, ...details: unknown[]): void };
}

/** Sends a message that the library knows no way to send. */
export function sendMessage({ _cipher: cipher }: ServerInside, message: Buffer): void {
  const packet = cipher.allocPacket(message.length);
  packet.set(message, 5);
  cipher.encrypt(packet);
}

export async function startScriptedServer({
  judge = (login) => login.accept(),
  banner = '',
  channelLimit = 10,
  hasPTY = true,
  hasShell = true,
  hasFiles = true,
  hasCommands = true,
  run = sayName,
  meddle = () => {},
}: Script = {}): Promise<ScriptedServer> {
  const logins: string[] = [];
  const connections = new Set<Connection>();
  const server = new ssh2.Server({ hostKeys: [hostKey], ident: 'OpenSSH_10.0', banner }, (connection) => {
    let channels = 0;
    connections.add(connection);
    meddle(insideOf(connection), connection);
    connection
      .on('authentication', (login) => {
        logins.push(login.method === 'password' ? `password ${login.password}` : login.method);
        judge(login);
      })
      .on('session', (accept, reject) => {
        if (channels === channelLimit) return reject();
        channels++;
        accept()
          .on('pty', (acceptPTY, rejectPTY) => (hasPTY ? acceptPTY?.() : rejectPTY?.()))
          .on('shell', (acceptShell, rejectShell) => {
            if (hasShell) acceptShell().write('ready\r\n');
            else rejectShell?.();
          })
          .on('exec', (acceptExec, rejectExec, { command }) =>
            hasCommands ? run(acceptExec(), command) : rejectExec?.(),
          )
          .on('subsystem', (acceptSubsystem, rejectSubsystem, { name }) =>
            hasFiles ? run(acceptSubsystem(), name) : rejectSubsystem?.(),
          )
          .on('close', () => channels--);
      })
      .on('error', () => {})
      .on('close', () => connections.delete(connection));
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    port: (server.address() as AddressInfo).port,
    logins,
    changeHostKey() {
      const key = ssh2.utils.parseKey(newKey());
      for (const connection of connections) {
        const protocol = insideOf(connection);
        protocol._hostKeys = { 'ssh-ed25519': key };
        protocol.rekey();
      }
    },
    close() {
      for (const connection of connections) connection.end();
      server.close();
    },
  };
}

const insideOf = (connection: Connection) => (connection as unknown as { _protocol: ServerInside })._protocol;

function sayName(channel: ServerChannel): void {
  setTimeout(() => {
    channel.write('\x1eanswer\nScripted OS\n');
    channel.exit(0);
    channel.end();
  }, 20);
}

export const newKey = (): string => ssh2.utils.generateKeyPairSync('ed25519').private;

/** Of all: the system may give one the port of an earlier one, whose key the test still knows. */
const hostKey = newKey();

/** Asks one dialogue after the other and accepts when every answer is the expected one. */
export function askFor(expected: [question: string, answer: string][]) {
  return (login: AuthContext) => {
    if (login.method !== 'keyboard-interactive') return login.reject(['keyboard-interactive']);
    const [first, ...others] = expected;
    const ask = ([question, answer]: [string, string], rest: [string, string][]) => {
      (login as KeyboardAuthContext).prompt([{ prompt: question, echo: false }], ([given]) => {
        if (given !== answer) return login.reject(['keyboard-interactive']);
        const [next, ...following] = rest;
        if (next) ask(next, following);
        else login.accept();
      });
    };
    if (first) ask(first, others);
  };
}
