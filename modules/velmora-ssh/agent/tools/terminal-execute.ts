import { judgeCommand } from '#modules/velmora-ssh/agent/approval/judge-command.ts';
import { hostArguments, hostParameters, ofHost } from './host-arguments.ts';
import { refuseHiddenFiles } from './refuse-hidden-files.ts';
import { runShellCommand } from './run-shell-command.ts';
import { type Tool, ToolFailure } from './tool.ts';

/** What a person can still look through. */
const longestCommand = 16_000;

export function createTerminalExecute(timeoutSecs: number, isGlobal: boolean): Tool {
  return {
    name: 'terminal_execute',
    description: `Runs a shell command on the server, in the background and without a terminal or input, and gives its output with what it says about errors. It is ended after ${timeoutSecs} seconds; start what takes longer with nohup and look after it later. Each call begins in the home directory.`,
    parameters: {
      type: 'object',
      properties: { ...hostParameters(isGlobal), command: { type: 'string' } },
      required: [...(isGlobal ? ['hostId'] : []), 'command'],
    },
    async prepare(input, { hosts, signal }) {
      const command = input.text('command');
      const host = hosts.find(ofHost(input));
      if (host.isRestricted)
        throw new ToolFailure('This host takes no commands. Use its shell with shell_io.');
      if (!command.trim()) throw new ToolFailure('The command is empty.');
      if (command.length > longestCommand) {
        throw new ToolFailure('The command is too long. Write a file and run that.');
      }
      const risk = judgeCommand(command);
      const look = (until: AbortSignal) => refuseHiddenFiles(host, risk.files, until);
      const onlyReads = risk.level === 'reads';
      // The user looks at all that is grave, and at what it may hide.
      if (!onlyReads && risk.level !== 'grave') await look(signal);

      const execute = (until: AbortSignal) =>
        host.use(until, async ({ connection, environment }, either) => {
          const limit = timeoutSecs * 1000;
          const outcome = await runShellCommand(connection, command, environment, limit, either);
          return { ...outcome, output: withoutSecrets(outcome.output, environment) };
        });
      return {
        arguments: { ...hostArguments(input, host), command },
        host,
        risk,
        async run(until) {
          if (!onlyReads || !risk.files.length) return execute(until);
          // Nothing is lost by reading, and no time by looking meanwhile: what was read stays here if it was hidden.
          const hidden = new AbortController();
          const looking = look(until).catch((error) => {
            hidden.abort(error);
            throw error;
          });
          const [outcome] = await Promise.all([execute(AbortSignal.any([until, hidden.signal])), looking]);
          return outcome;
        },
      };
    },
  };
}

const secretName = /pass|secret|token|key|auth|cred|pwd/i;

/** The user's variables may hold tokens. The model gets their names in place of them. */
function withoutSecrets(output: string, environment: Record<string, string>): string {
  return Object.entries(environment)
    .filter(([name, value]) => secretName.test(name) && value.length > 3)
    .reduce((text, [name, value]) => text.replaceAll(value, `$${name}`), output);
}
