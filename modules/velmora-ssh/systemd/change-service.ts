import { failureWords, toldByServer } from '#contract/failure.ts';
import { quoteForShell } from '#contract/quote-for-shell.ts';
import type { SystemdAction } from '#contract/ssh/systemd.ts';
import type { ServerToolActionResult } from '#contract/ssh/tool-result.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { commandFailure } from '#modules/velmora-ssh/run-script.ts';
import { checkedUnit, runSystemctl } from './run-systemctl.ts';

/**
 * systemd itself gives a service 90 seconds to start, and as many to stop. What takes longer, such as a backup, goes on
 * without us, and the service's state tells how far it is.
 */
const longestWait = 200_000;

/**
 * Tries with the user's own rights, then with those that he has without a password. A unit file that was changed takes
 * effect: systemd by itself would start the service as it was before, with no more than a warning.
 */
export async function changeService(
  connection: Connection,
  unit: string,
  action: SystemdAction,
  userScope: boolean,
): Promise<ServerToolActionResult> {
  const args = [action, checkedUnit(unit)];
  const ask = (script: string, timeout?: number) =>
    runSystemctl(connection, userScope, script, args, timeout);
  const attempt = (script: string) =>
    ask(script, longestWait).catch((error) => {
      if (error.message !== failureWords.commandTooSlow) throw error;
      return { stderr: '', exitCode: 0 };
    });

  const isStale =
    (action === 'start' || action === 'restart') &&
    (await ask('manage show -p NeedDaemonReload -- "$2"')).stdout.trim() === 'NeedDaemonReload=yes';
  const reloadFirst = (systemctl: string) => (isStale ? `${systemctl} daemon-reload && ` : '');

  const { stderr, exitCode } = await attempt(`${reloadFirst('manage')}manage "$1" -- "$2"`);
  if (exitCode === 0) return { success: true };
  if (userScope || !refusal.test(stderr)) return refused(stderr);

  const asRoot = await attempt(`command -v sudo >/dev/null || exit ${noSudo}
${reloadFirst('sudo -n systemctl')}sudo -n systemctl --no-pager "$1" -- "$2"`);
  if (asRoot.exitCode === 0) return { success: true };
  if (asRoot.exitCode === noSudo) {
    return { success: false, code: 'permission_denied', message: failureWords.permissionDenied };
  }
  if (!wantsPassword.test(asRoot.stderr)) return refused(asRoot.stderr);
  const terminalCommand = `${reloadFirst('sudo systemctl')}sudo systemctl ${action} ${quoteForShell(unit)}`;
  return { success: false, code: 'sudo_password_required', terminalCommand };
}

function refused(output: string): ServerToolActionResult {
  const { message, details } = commandFailure(output);
  return { success: false, code: toldByServer, message, ...(details && { details }) };
}

const noSudo = 127;
/** Some servers let only a terminal use sudo. There are two programs of this name. */
const wantsPassword = /^sudo(-rs)?: .*(password|terminal|tty|authentication)/m;
const refusal = /authentication (is )?required|access denied|permission denied|not permitted/i;
