/*
 * Records on a stored host which system its server reports, with a fitting logo. A blank report
 * ends before the mutation starts; otherwise the mutation reads the record, has a changed copy
 * made and writes only if there is one.
 */
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { resolveDetectedOSLogo } from './detected-os-logo.ts';
import type { Host } from './host.ts';
import { parseHost, readStoredHost, type StoredHost, writeStoredHost } from './host-records.ts';

/** The first detection stays, and the user's choice of a logo, or of none, too. Null: nothing was to be written. */
export async function saveDetectedHostOS(id: string, system: string): Promise<Host | null> {
  return system.trim() ? storeDetectedOS(id, system.trim()) : null;
}

const storeDetectedOS = localDataMutation(async (handle, id: string, system: string) => {
  const host = await readStoredHost(handle, id);
  const changed = host && withDetectedOS(host, system);
  if (!changed) return notSynced<Host | null>(null);
  await writeStoredHost(handle, changed);
  return parseHost(changed);
});

function withDetectedOS(host: StoredHost, system: string): StoredHost | null {
  if (host.restrictedShell) return null;
  const known = host.detectedOS?.trim();
  const detectedOS = known || system;
  // `??` replaces only a missing logo. An empty one is the choice of none and has to survive.
  const logo = host.logo?.trim() ?? resolveDetectedOSLogo(detectedOS);
  // Once a system is known, the one thing left to add is a logo that was missing and can be
  // derived.
  if (known && (host.logo !== undefined || !logo)) return null;
  const now = Date.now();
  const detectedAt = (known && host.detectedAt) || now;
  return { ...host, logo, detectedOS, detectedAt, updatedAt: now };
}
