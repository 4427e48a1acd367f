import type { CSSProperties } from 'react';
import { RecordButton } from '#hosts/record-button.tsx';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { TerminalDebugLog } from './terminal-debug-log.tsx';

interface FailureHelpsProps {
  session: ManagedSSHSession | null;
  colors?: CSSProperties | undefined;
}

/** They lead to the records in which it can be put right: the host's own address, key or way may be wrong, whoever says so. */
export function FailureHelps({ session, colors }: FailureHelpsProps) {
  if (!session) return null;
  const { hostId, host, zorvaneTarget, closeReason, debugLog, failedAt } = session;
  // A bastion's hosts are not the user's to edit.
  const isSaved = !zorvaneTarget && closeReason !== 'host-deleted';
  return (
    <>
      <TerminalDebugLog lines={debugLog} colors={colors} />
      {failedAt && <RecordButton place={failedAt} />}
      {isSaved && <RecordButton place={{ kind: 'host', id: hostId, name: host?.name ?? '' }} />}
    </>
  );
}
