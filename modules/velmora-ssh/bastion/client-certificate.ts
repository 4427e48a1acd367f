import { createHash } from 'node:crypto';
import { namedFailure } from '#contract/failure.ts';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import { workBeside } from '#modules/velmora-ssh/work-beside.ts';

export interface ClientCertificate {
  pfx: Buffer;
  passphrase: string;
}

const worker = new URL('./certificate-worker.ts', import.meta.url);
const limits = { timeMs: 10_000, memoryMb: 64 };
/** Usual files take some milliseconds. */
const longestMs = 500;
const tried = new Set<string>();

/**
 * Null when the instance wants none. Node opens the file and signs with each connection, holding up all sessions, and a
 * file can ask for any number of rounds or hold a giant key: so a new one is tried in a thread first.
 */
export async function readClientCertificate(access: BastionAccess): Promise<ClientCertificate | null> {
  if (!access.mtlsEnabled) return null;
  const certificate = {
    pfx: Buffer.from(access.mtlsP12Data, 'base64'),
    passphrase: access.mtlsP12Password,
  };
  const digest = createHash('sha256').update(certificate.pfx).digest('hex');
  if (!tried.has(digest)) {
    const took = await workBeside<number>(worker, certificate, limits).catch(() => Number.POSITIVE_INFINITY);
    if (took > longestMs) throw namedFailure('certificate_too_slow');
    tried.add(digest);
  }
  return certificate;
}
