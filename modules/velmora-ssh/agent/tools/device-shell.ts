import { setTimeout as wait } from 'node:timers/promises';
import headless from '@xterm/headless';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { openShell } from '#modules/velmora-ssh/terminal/shell.ts';
import { createTextDecoder } from '#modules/velmora-ssh/terminal/text-encoding.ts';
import { withoutSequences } from '#modules/velmora-ssh/without-sequences.ts';
import { limitRepetitions } from '#modules/velmora-terminal/xterm-internals.ts';
import { createClippedText } from './clipped-text.ts';
import { encodeCommand } from './encode-command.ts';
import { hideSecrets } from './hide-secrets.ts';

/** An interactive shell that the agent types into. */
export interface DeviceShell {
  /** Nothing has been typed but looks at the device's state. */
  readonly hasOnlyLooked: boolean;
  /** It waits for a command, and doesn't take letters for orders, as it may amid a long answer: "s" to save it. */
  readonly isAtPrompt: boolean;
  /** It has shown a part of a long answer, and waits. */
  readonly isLeafing: boolean;
  /** The last lines that it shows, without secrets. */
  screen(): Promise<string>;
  readonly ended: Promise<void>;
  write(text: string): void;
  /** What has come since the last answer, once the device is quiet. */
  answer(signal: AbortSignal): Promise<string>;
  close(): void;
}

/** A device has answered when it has said nothing for so long. */
const quietMs = 400;
const patienceMs = 5000;
const size = { cols: 200, rows: 50 };
const shownLines = 6;
/** Characters that are drawn before others have their turn: two are enough to clear the whole screen. */
const atATime = 100;

/** The shell keeps the host's connection for as long as it is open, at the latest until `closing` aborts. */
export async function openDeviceShell(
  host: AgentHost,
  closing: AbortSignal,
  signal: AbortSignal,
): Promise<DeviceShell> {
  const opened = Promise.withResolvers<DeviceShell>();
  const ended = host.use(closing, async ({ connection, encoding, backspaceMode }, either) => {
    const shell = await openShell(connection, { ...size, backspaceMode, isUTF8: encoding === 'utf-8' });
    const decode = createTextDecoder(encoding);
    let output = createClippedText();
    let lastOutput = performance.now();
    let hasOnlyLooked = true;
    /** The end of what it has said since the last input. */
    let end = '';
    let latest = '';
    shell.line.read((bytes) => {
      const text = decode(bytes);
      output.add(text);
      end = (end + text).slice(-200);
      latest = (latest + text).slice(-20_000);
      shell.line.taken(bytes.length);
      lastOutput = performance.now();
    });
    either.addEventListener('abort', shell.close);
    opened.resolve({
      get hasOnlyLooked() {
        return hasOnlyLooked;
      },
      get isAtPrompt() {
        return isPrompt(withoutSequences(end));
      },
      get isLeafing() {
        return /more[^\r\n]*$/i.test(withoutSequences(end));
      },
      screen: async () => hideSecrets(await lastLines(latest)),
      ended: shell.ended,
      write(text) {
        const bytes = encodeCommand(text, encoding);
        hasOnlyLooked &&= onlyLooks(text);
        end = '';
        shell.line.write(bytes);
        lastOutput = performance.now();
      },
      async answer(waiting) {
        const start = performance.now();
        // After whole lines comes a prompt, however long the device or the way to it takes.
        const isMidway = () => !shell.hasExited() && !/[^\r\n]$/.test(withoutSequences(end));
        const isQuiet = () => performance.now() - lastOutput >= quietMs && !isMidway();
        while (performance.now() - start < patienceMs && !isQuiet())
          await wait(50, undefined, { signal: waiting });
        const text = withoutSequences(output.toString()).replaceAll('\r\n', '\n');
        output = createClippedText();
        return shell.hasExited() ? `${text}\n[The shell has ended.]` : text;
      },
      close: shell.close,
    });
    await shell.ended;
  });
  ended.catch(opened.reject);
  // Opened for nobody any more.
  opened.promise.then((shell) => signal.aborted && shell.close()).catch(() => {});
  return unlessAborted(signal, opened.promise);
}

/** Up to the cursor, as a terminal shows them: a line may have been written over. */
export async function lastLines(output: string): Promise<string> {
  const terminal = new headless.Terminal({ ...size, scrollback: 0, allowProposedApi: true, logLevel: 'off' });
  limitRepetitions(terminal as never);
  for (let at = 0; at < output.length; at += atATime) terminal.write(output.slice(at, at + atATime));
  await new Promise<void>((resolve) => terminal.write('', resolve));
  const { active } = terminal.buffer;
  const lines = Array.from({ length: active.cursorY + 1 }, (_, row) =>
    active.getLine(active.baseY + row)?.translateToString(true),
  );
  terminal.dispose();
  return lines.slice(-shownLines).join('\n');
}

/** "switch#" and "<core-1>", but not "<--- More --->", nor how far something is: "45%", "[##  ]". */
export function isPrompt(text: string): boolean {
  const line = text.split(/[\r\n]/).at(-1) ?? '';
  return /[>#$%\]] *$/.test(line) && !/more|##|\[[^\]]*[ /][^\]]*\] *$|(^|[ ([])[\d.]+% *$/i.test(line);
}

/** In characters. */
const longestLook = 500;

/** Whole lines that show the state of a network device, and the keys that leaf through it. */
export function onlyLooks(text: string): boolean {
  // Some look up the name of another machine, and show what stands at an address of their memory.
  const look =
    /^(show|display) (?!.*\.\S*[a-z]|memory.*\d)(version|clock|inventory|interfaces?|ip|ipv6|vlan|arp|mac|lldp|cdp|environment|processes|memory|cpu|device|route|ospf|bgp|stp|spanning-tree|power|fan|temperature|uptime)(?![\w-])[\w ./:-]*[\r\n]+$/i;
  return (text.length <= longestLook && look.test(text)) || isKey(text);
}

/** They leaf through a long answer. */
export const isKey = (text: string): boolean => /^[ q]$/.test(text);
