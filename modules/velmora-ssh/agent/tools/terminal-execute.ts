/*
 * Runs a shell command on a host for the model. Preparing refuses what can't be run, then has
 * `prepareLook` tell whether the command is a mere look. That one answer decides both the risk
 * that is stated and the way it runs: by the look's own `finish`, or through `attend`, under the
 * id of this execution.
 */
import { databaseQuestions } from '#modules/velmora-ssh/agent/approval/database-questions.ts';
import { judgeUnclear } from '#modules/velmora-ssh/agent/approval/judge-unclear.ts';
import { risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { attend } from './allowed-command.ts';
import { prepareLook } from './looks.ts';
import type { HostTool } from './on-host.ts';
import { ToolFailure } from './tool.ts';

/**
 * One entry a client, such as "client first | second", with "; " between entries. The description
 * quotes it, so the model reads the same list that the approval code exports.
 */
const questions = Object.entries(databaseQuestions)
  .map(([client, list]) => `${client} ${list.join(' | ')}`)
  .join('; ');

/** What a person can still look through. */
const longestCommand = 16_000;

export function createTerminalExecute(timeoutSecs: number): HostTool {
  return {
    name: 'terminal_execute',
    description: `Runs a shell command on the server, in the background and without a terminal or input, and gives its output with what it says about errors. After ${timeoutSecs} seconds it goes on, and terminal_wait waits for it; a mere look ends with your answer. Each call begins in the home directory. Of databases the user need not be asked about these alone, as they stand here: ${questions}.`,
    parameters: {
      properties: { command: { type: 'string' } },
      required: ['command'],
    },
    async prepare(input, context) {
      const { host, executionId } = context;
      const command = input.text('command');
      // Comes before anything is done with the command, as such a host has only its interactive
      // shell.
      if (host.isRestricted)
        throw new ToolFailure('This host takes no commands. Use its shell with shell_io.');
      if (!command.trim()) throw new ToolFailure('The command is empty.');
      if (command.length > longestCommand) {
        throw new ToolFailure('The command is too long. Write a file and run that.');
      }
      // The limit is held in seconds, as `attend` and the description take it; a look wants
      // milliseconds.
      const look = await prepareLook(command, timeoutSecs * 1000, context);
      // `finish` is there only for a look. Without it the risk comes from `judgeUnclear`, which
      // also gets what the command touches.
      const { finish, touched, isFollowed = false } = look;
      return {
        arguments: { command, ...(touched && { touched }) },
        risk: finish ? risk('reads') : judgeUnclear(command, touched),
        isFollowed,
        run: finish ?? ((until) => attend({ host, id: executionId }, timeoutSecs, until, command)),
      };
    },
  };
}
