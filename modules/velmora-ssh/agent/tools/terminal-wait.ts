/*
 * Lets the model go on waiting for a command that an earlier step began. Preparing finds that step
 * in the chat by its id and takes host and command from it. Running then waits in one of two ways:
 * for a look kept in `longLooks`, or through `attend` for the rest.
 */
import { attend } from './allowed-command.ts';
import { attendLook, longLooks } from './looks.ts';
import { ChangedMeanwhile, type Tool, ToolFailure } from './tool.ts';

/** Once a model has decided to wait, each further call only costs. */
const timesLonger = 4;

/** To look after what was allowed needs no new question. */
export function createTerminalWait(timeoutSecs: number): Tool {
  // With a limit of 30 seconds for the command, one call waits up to 120.
  const seconds = timesLonger * timeoutSecs;
  return {
    name: 'terminal_wait',
    description: `Waits for a command of terminal_execute that still runs, and gives its output: up to ${seconds} seconds, and you can call it again.`,
    parameters: {
      type: 'object',
      properties: { commandId: { type: 'string', description: 'As the result of the command says it.' } },
      required: ['commandId'],
    },
    prepare(input, { hosts, findRun }) {
      const commandId = input.text('commandId');
      const run = findRun(commandId);
      // `findRun` knows the steps of other tools too, so the name is checked as well as the id.
      if (run?.name !== 'terminal_execute' || !run.arguments)
        throw new ToolFailure('No command has this id.');
      // Both come from the step found, so the model can't name another host or command along with
      // the id.
      const { hostId, command } = run.arguments;
      const host = hosts.find({ hostId, sessionId: undefined });
      return {
        arguments: { command, commandId },
        host,
        risk: null,
        async run(signal) {
          // Asked when the step runs, as the look may have ended since it was prepared.
          const look = longLooks.get(commandId);
          if (!look) return attend({ host, id: commandId }, seconds, signal);
          try {
            return { isRunning: false, ...(await attendLook(look, commandId, seconds * 1000)) };
          } catch (error) {
            // Here the step that changed is the earlier command, not this wait, so the model is
            // told to run that one again. Other errors pass through.
            if (!(error instanceof ChangedMeanwhile)) throw error;
            throw new ToolFailure('It wanted more than to look. Run it again, and the user is asked.');
          }
        },
      };
    },
  };
}
