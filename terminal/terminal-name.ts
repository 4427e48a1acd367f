import { i18n } from '#core/localization/i18n.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';

/** Tells a terminal from others of the same host by a number. */
export function terminalName(terminal: ManagedSSHSession, sessions: readonly ManagedSSHSession[]): string {
  const name = nameOfTarget(terminal);
  // Sessions that come back by themselves keep their numbers, or the others would bear them meanwhile.
  const older = sessions.filter(
    (each) =>
      each.purpose === 'terminal' &&
      each.createdAt < terminal.createdAt &&
      nameOfTarget(each) === name &&
      (each.status !== 'disconnected' || each.willReconnect),
  ).length;
  return older > 0 ? `${name} (${older + 1})` : name;
}

function nameOfTarget({ host, target }: ManagedSSHSession): string {
  const name = host?.name ?? i18n.t('sessions:loadingHost');
  return target.kind === 'tmux' ? `${target.remoteSessionName} · ${host?.name ?? 'tmux'}` : name;
}
