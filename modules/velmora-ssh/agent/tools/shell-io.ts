import { type Risk, risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { type DeviceShell, isKey, onlyLooks, openDeviceShell } from './device-shell.ts';
import type { HostTool } from './on-host.ts';
import { ChangedMeanwhile, ToolFailure } from './tool.ts';

const longestInput = 16_000;

/** Shells of the agent's own, one a host. They end with the agent session. */
export function createShellIO(ended: AbortSignal): HostTool {
  const shells = new Map<AgentHost, DeviceShell>();
  return {
    name: 'shell_io',
    description:
      'An interactive shell of your own on a server, for network devices and programs that ask questions. "open" it first, then "write" what you would type, with \\n or \\r for Enter; the answer is what the device says then. "read" gives what has come since. It closes by itself with the chat. For plain commands on Linux use terminal_execute.',
    parameters: {
      properties: {
        action: { type: 'string', enum: ['open', 'read', 'write', 'close'] },
        input: { type: 'string', description: 'For "write": sent as it stands, control characters too.' },
      },
      required: ['action'],
    },
    async prepare(input, { host }) {
      const action = input.text('action');
      const isFollowed = true;
      const shell = shells.get(host);
      if (action === 'open') {
        const run = async (signal: AbortSignal) => {
          const opened = shell ?? (await openDeviceShell(host, ended, signal));
          shells.set(host, opened);
          opened.ended.then(() => shells.delete(host));
          return { output: await opened.answer(signal) };
        };
        // The user's start-up files may lead right into his tmux, with all that it shows.
        return { arguments: { action }, risk: risk(shell ? 'reads' : 'grave'), isFollowed, run };
      }
      if (!shell) throw new ToolFailure('No shell is open on this host. Open one first.');
      if (action === 'read') {
        const run = async (signal: AbortSignal) => ({ output: await shell.answer(signal) });
        return { arguments: { action }, risk: risk('reads'), isFollowed, run };
      }
      const screen = await shell.screen();
      if (action === 'close') {
        const run = () => {
          shell.close();
          return { output: 'Closed.' };
        };
        // Half an upgrade can be worse than none. Behind the prompt of a server, too, jobs may go on that end with it.
        const isIdle = shell.hasOnlyLooked || (host.isRestricted && shell.isAtPrompt);
        return { arguments: { action, screen }, risk: risk(isIdle ? 'reads' : 'grave'), isFollowed, run };
      }
      if (action !== 'write') throw new ToolFailure('The action is one of open, read, write and close.');
      const text = input.text('input');
      if (text.length > longestInput) throw new ToolFailure('The input is too long.');
      // Ctrl+O is another Enter.
      if (mayBringText(text.replaceAll('\x0f', '\n')))
        throw new ToolFailure(
          'Such a key may bring text that the user has not seen. Type it without Enter, and Enter in a step of its own.',
        );
      const judged = judgeInput(text, host, shell);
      return {
        arguments: { action, input: text, screen },
        risk: judged,
        isFollowed,
        async run(signal) {
          // By now "y" may answer another question. What leaves a program that goes on is always right.
          const isOther =
            judged.level === 'reads'
              ? judgeInput(text, host, shell).level !== 'reads'
              : text !== '\x03' && !isKey(text) && screen !== (await shell.screen());
          if (isOther) throw new ChangedMeanwhile();
          signal.throwIfAborted();
          // What it starts may go on for long after the answer.
          signal.addEventListener('abort', shell.close);
          shell.write(text);
          return { output: await shell.answer(signal) };
        },
      };
    },
  };
}

/** The arrows fetch earlier commands, and Tab completes words: with Enter behind them, nobody could see what runs. */
const mayBringText = (text: string): boolean =>
  /(?![\r\n])\p{Cc}/u.test(text.slice(0, Math.max(text.lastIndexOf('\r'), text.lastIndexOf('\n'), 0)));

/**
 * What a key does depends on what the device shows, which the rules can't know. Only looking at the state of a
 * network device is free, in a shell where nothing else was typed.
 */
function judgeInput(text: string, host: AgentHost, shell: DeviceShell): Risk {
  const isFree = host.isRestricted && shell.hasOnlyLooked && onlyLooks(text);
  return risk(isFree && (isKey(text) ? shell.isLeafing : shell.isAtPrompt) ? 'reads' : 'grave');
}
