import { judgeCommand } from '#modules/velmora-ssh/agent/approval/judge-command.ts';
import { type FileUse, type Risk, risk as riskOf } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { attend } from './allowed-command.ts';
import { findChangedFolder, findHiddenFile, folderChanged } from './hidden-files.ts';
import { withoutVariables } from './hide-secrets.ts';
import { hostArguments, hostParameters, ofHost } from './host-arguments.ts';
import { runShellCommand } from './run-shell-command.ts';
import { ChangedMeanwhile, type Tool, ToolFailure } from './tool.ts';

/** What a person can still look through. */
const longestCommand = 16_000;
/** While the user thinks about a command, its names may come to lead elsewhere. */
const freshMs = 500;

export function createTerminalExecute(timeoutSecs: number, isGlobal: boolean): Tool {
  /**
   * Machines where something came or went while a command read. Whoever has put a secret there could see a bit of it by
   * what ran next, and with enough tries all of it.
   */
  const swapped = new Set<string>();
  return {
    name: 'terminal_execute',
    description: `Runs a shell command on the server, in the background and without a terminal or input, and gives its output with what it says about errors. After ${timeoutSecs} seconds a mere look is ended; anything else goes on, and terminal_wait waits for it. Each call begins in the home directory.`,
    parameters: {
      type: 'object',
      properties: { ...hostParameters(isGlobal), command: { type: 'string' } },
      required: [...(isGlobal ? ['hostId'] : []), 'command'],
    },
    async prepare(input, { hosts, signal, executionId }) {
      const command = input.text('command');
      const host = hosts.find(ofHost(input));
      if (host.isRestricted)
        throw new ToolFailure('This host takes no commands. Use its shell with shell_io.');
      if (!command.trim()) throw new ToolFailure('The command is empty.');
      if (command.length > longestCommand) {
        throw new ToolFailure('The command is too long. Write a file and run that.');
      }
      const judged = judgeCommand(command);
      const withUse = (uses: FileUse[]) => judged.files.filter(({ use }) => uses.includes(use));

      // Also the names that a pattern stands for: one could become an option that shows a file.
      const swappable = judged.files.filter(
        ({ use, isPattern }) => /shown$|^named$/.test(use) || (use === 'opened' && isPattern),
      );

      /** With what the names lead to on the server. */
      async function judgeThere(until: AbortSignal): Promise<{ risk: Risk; leadsTo?: string }> {
        const find = (uses: FileUse[]) => findHiddenFile(host, withUse(uses), until);
        const [project, secret, changed, leadsTo] = await Promise.all([
          find(['project', 'compared', 'linux']),
          find(['all shown']),
          findChangedFolder(host, swappable, until, swapped.has(host.machine) ? -Infinity : undefined),
          find(['shown', 'opened', 'named', 'unclear']),
        ]);
        // No reviewer can see what the command does there, or that a secret lies among the rest.
        const isHidden = [project, secret, changed, leadsTo].some((found) => found !== null);
        return { risk: isHidden ? riskOf('grave') : judged, ...(leadsTo && { leadsTo }) };
      }
      const { risk, leadsTo } = await judgeThere(signal);
      let judgedAt = performance.now();
      const onlyReads = risk.level === 'reads';
      return {
        arguments: { ...hostArguments(input, host), command, ...(leadsTo && { leadsTo }) },
        host,
        risk,
        async run(until) {
          if (performance.now() - judgedAt > freshMs) {
            const now = await judgeThere(until);
            if (now.risk.level !== risk.level || now.leadsTo !== leadsTo) throw new ChangedMeanwhile();
            judgedAt = performance.now();
          }
          if (!onlyReads) return attend({ host, id: executionId }, timeoutSecs, until, command);
          const outcome = await host.use(until, async ({ connection, environment }, either) => {
            const limit = timeoutSecs * 1000;
            const variables = { ...environment, ...readingEnvironment };
            const found = await runShellCommand(connection, command, variables, limit, either, true);
            return { ...found, output: withoutVariables(found.output, environment) };
          });
          const look = () => findChangedFolder(host, swappable, until, judgedAt);
          const changed = await look().catch(() => 'a folder');
          if (changed) {
            swapped.add(host.machine);
            throw folderChanged(changed);
          }
          return outcome;
        },
      };
    },
  };
}

/** Above the user's own. To check signatures, some ask strangers for keys; LFS copies files that others slip in. */
const gitSettings = [
  'core.fsmonitor=false',
  'core.hooksPath=/dev/null',
  'safe.bareRepository=explicit',
  'log.showSignature=false',
  'filter.lfs.clean=',
  'filter.lfs.process=',
];

/** Keeps programs from starting what some settings name, and from fetching what is missing in a project. */
const readingEnvironment = {
  GIT_OPTIONAL_LOCKS: '0',
  GIT_ALLOW_PROTOCOL: 'none',
  // Debian's "psql" else looks into the settings of the server, which may include any file, and repeats it.
  PGHOST: '',
  // As "git -c" hands it on. Older versions don't know GIT_CONFIG_COUNT.
  GIT_CONFIG_PARAMETERS: gitSettings.map((setting) => `'${setting}'`).join(' '),
};
