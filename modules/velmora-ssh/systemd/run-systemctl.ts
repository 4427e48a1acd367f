import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import type { CommandResult } from '#modules/velmora-ssh/run-command.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';

/**
 * Runs a script with the arguments $1 and so on. In it "manage" is systemctl for the wanted service manager; a user's
 * own one is found by a folder that commands without a login aren't told.
 */
export function runSystemctl(
  connection: Connection,
  userScope: boolean,
  script: string,
  args: string[] = [],
  timeout?: number,
): Promise<CommandResult> {
  return runScript(connection, `${prelude}\nscope=${userScope ? '--user' : '--system'}\n${script}`, args, {
    timeout,
  });
}

const prelude = `export LC_ALL=C SYSTEMD_COLORS=0
export XDG_RUNTIME_DIR="\${XDG_RUNTIME_DIR:-/run/user/$(id -u)}"
manage() { systemctl $scope --no-pager --no-ask-password "$@"; }`;

/** systemctl would take other texts for patterns, and act on every unit that fits. */
export function checkedUnit(unit: string): string {
  if (!/^[\w:.\\@][\w:.\\@-]*$/.test(unit)) throw new Error('No systemd unit has such a name.');
  return unit;
}

/** The blocks that "systemctl show" prints, one for each unit. */
export async function readProperties(output: string): Promise<Record<string, string>[]> {
  const blocks = output.split(/\n{2,}/).filter((block) => block.trim());
  return mapInTurns(blocks, (block) =>
    Object.fromEntries(
      block.split('\n').map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)]),
    ),
  );
}
