import type { TerminalEncoding } from '#contract/ssh/connection.ts';
import type { FileVersion } from '#contract/ssh/sftp.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { clearLeftovers } from './leftovers.ts';
import { createNotedDrafts, type Leftovers } from './noted-drafts.ts';
import { openSFTPClient, type SFTPClient } from './sftp-client.ts';

/** A session's way to its server's files. The channels open when they are needed, and again when they broke. */
export interface ServerFiles {
  /** For what the user waits for. */
  browse(): Promise<SFTPClient>;
  /** All transfers share a channel of their own, so that no list waits behind them. */
  transfer(): Promise<SFTPClient>;
  /** What changes under way have on this server. The next connection tidies up first. */
  readonly leftovers: Leftovers;
  /** By path, the files that were read whole, as they were then. */
  readonly read: Map<string, FileVersion>;
}

export function createServerFiles(
  connection: Connection,
  encoding: TerminalEncoding,
  leftovers = createNotedDrafts()(connection.hostId),
): ServerFiles {
  const browse = reopening(async () => {
    const sftp = await openSFTPClient(connection, encoding);
    await clearLeftovers(sftp, leftovers);
    return sftp;
  });
  const transfer = reopening(async () => {
    // It also tidies up, and is shared where the server has no second channel to spare.
    const shared = await browse();
    return openSFTPClient(connection, encoding, false).catch(() => shared);
  });
  return { browse, transfer, leftovers, read: new Map() };
}

function reopening(open: () => Promise<SFTPClient>): () => Promise<SFTPClient> {
  let opening: Promise<SFTPClient> | null = null;
  return async () => {
    const last = opening;
    const sftp = await last?.catch(() => null);
    if (sftp?.isOpen()) return sftp;
    // Who else found it broken has opened it already.
    if (opening === last || !opening) opening = open();
    return opening;
  };
}
