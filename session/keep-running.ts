import { reportError } from '#core/errors/report-error.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { hostSessions } from './host-sessions.ts';
import { keepScreens, type LeftScreen } from './keep-screens.ts';
import { leftBehind, type ManagedSSHSession, newSession } from './managed-session.ts';
import { type ManagedPortForward, newForward, withoutConnection } from './port-forwards.ts';
import { RunningRecords } from './running-records.ts';
import { sessionsState } from './session-states.ts';
import { leftTransfer, leftTransfers } from './sftp-transfer.ts';
import { getTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';
import { findCopyHere } from './transfer-copies.ts';

const records = {
  sessions: new RunningRecords<ManagedSSHSession>('sessions'),
  forwards: new RunningRecords<ManagedPortForward>('forwards'),
  transfers: new RunningRecords('transfers', leftTransfer),
  screens: new RunningRecords<LeftScreen>('screens'),
};

/** Resolves once the next host would go on with all of it. */
export const untilKept = async (): Promise<void> => {
  await Promise.all(Object.values(records).map((each) => each.written()));
};

/** Milliseconds. The phone may have put the page to sleep that shows the files. */
const timeToShowFiles = 3_600_000;

/**
 * Goes on with what ran when the last host ended, and writes down what runs from now on. To be called once, ahead of any
 * page. The result ends that, as what ends with the host was not ended by its user. `clearFiles` drops what transfers have
 * left, but for these.
 */
export async function keepRunning(
  clearFiles: (needed: string[]) => Promise<void>,
): Promise<() => Promise<void>> {
  const [sessions, forwards, transfers, screens] = await Promise.all([
    records.sessions.read((left) => newSession(left.id, left, left.createdAt)),
    records.forwards.read((left) => ({ ...newForward, ...left })),
    records.transfers.read(findCopyHere),
    records.screens.read(),
  ]);
  // What can't be cleared now is still there at the next start.
  await clearFiles(transfers.flatMap(({ localPath }) => localPath || [])).catch(reportError);
  const isUsed = ({ id, purpose }: ManagedSSHSession) =>
    purpose !== 'port-forward' || forwards.some(({ sessionId }) => sessionId === id);
  const used = sessions.filter(isUsed);
  await restoreScreens(used, screens);
  hostSessions.takeUpSessions(used);
  hostSessions.takeUpPortForwards(forwards);
  await hostSessions.takeUpTransfers(transfers);
  hostSessions.leaveSFTPSessions(timeToShowFiles);

  const keepSessions = () => records.sessions.keep(sessionsState.get().map(leftBehind));
  const keepForwards = () =>
    records.forwards.keep(
      hostSessions
        .getPortForwardsSnapshot()
        .map(({ runtime, ...forward }) => ({ ...forward, runtime: runtime && withoutConnection(runtime) })),
    );
  const keepTransfers = () => records.transfers.keep(leftTransfers(hostSessions.getTransfersSnapshot()));
  const unlisten = [
    sessionsState.listen(keepSessions),
    hostSessions.subscribePortForwardStore(keepForwards),
    hostSessions.subscribeTransferStore(keepTransfers),
  ];
  keepSessions();
  keepForwards();
  keepTransfers();
  const stopScreens = keepScreens(records.screens, screens);
  return async () => {
    // Files arrive meanwhile. The next host must know: it finds no copies of them, and would call them failed.
    await stopScreens();
    for (const stop of unlisten) stop();
    await untilKept();
  };
}

/** A terminal that was opened just before its host was killed has left none. */
async function restoreScreens(sessions: ManagedSSHSession[], left: LeftScreen[]): Promise<void> {
  const { scrollback } = await getTerminalPreferences();
  for (const { id, cols, rows } of sessions) {
    const screen = left.find(({ screenId }) => screenId === id) ?? { screenId: id, cols, rows, text: '' };
    await getVelmoraNativeModule().restoreScreen(screen, scrollback);
  }
}
