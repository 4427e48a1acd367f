import type { SystemdServiceDetail } from '#contract/ssh/systemd.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { commandFailure } from '#modules/velmora-ssh/run-script.ts';
import { checkedUnit, readProperties, runSystemctl } from './run-systemctl.ts';

export async function readServiceDetail(
  connection: Connection,
  unit: string,
  userScope: boolean,
): Promise<SystemdServiceDetail> {
  const script = 'export TZ=UTC; manage show -- "$1"';
  const { stdout, stderr } = await runSystemctl(connection, userScope, script, [checkedUnit(unit)]);
  const [facts] = await readProperties(stdout);
  if (!facts?.Id) throw commandFailure(stderr);
  // Also 0 until the main process has ended, or where it never began.
  const execMainStatus = facts.ExecMainCode === '0' ? undefined : numberOf(facts.ExecMainStatus);
  const memoryCurrent = numberOf(facts.MemoryCurrent);
  const tasksCurrent = numberOf(facts.TasksCurrent);
  const restartCount = numberOf(facts.NRestarts);
  return {
    name: facts.Id,
    description: facts.Description ?? '',
    loadState: facts.LoadState ?? '',
    activeState: facts.ActiveState ?? '',
    subState: facts.SubState ?? '',
    unitFileState: facts.UnitFileState ?? '',
    mainPid: Number(facts.MainPID ?? 0),
    ...(execMainStatus !== undefined && { execMainStatus }),
    ...(memoryCurrent !== undefined && { memoryCurrent }),
    ...(tasksCurrent !== undefined && { tasksCurrent }),
    ...(restartCount !== undefined && { restartCount }),
    activeEnterAt: timeOf(facts.ActiveEnterTimestamp),
    inactiveEnterAt: timeOf(facts.InactiveEnterTimestamp),
    fragmentPath: facts.FragmentPath ?? '',
    canStart: facts.CanStart === 'yes',
    canStop: facts.CanStop === 'yes',
  };
}

/** Of "Wed 2026-12-30 04:58:23 UTC". */
const timeOf = (text = ''): number => Date.parse(text.slice(0, 40)) || 0;

/** "[not set]" and the largest number of 64 bits stand for none. */
function numberOf(text = ''): number | undefined {
  return /^\d+$/.test(text) && text !== '18446744073709551615' ? Number(text) : undefined;
}
