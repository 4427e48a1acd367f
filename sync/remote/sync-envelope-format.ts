import type { FoundEnvelope } from '#contract/ssh/sync.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { AppError } from '#core/errors/app-error.ts';
import { sha256 } from './sha256.ts';

/** What was found in the cloud, if it is whole. */
export async function checkEnvelope(envelope: FoundEnvelope): Promise<SyncEnvelope> {
  const { data, version, device, deviceId, updatedAt, envelopeSha256: expected } = envelope;
  if (typeof data !== 'string' || !data) throw new AppError('errors:sync.invalidEnvelope');
  if (typeof version !== 'number' || !(version > 0)) throw new AppError('errors:sync.invalidMetadata');
  const envelopeSha256 = await sha256(data);
  if (expected && expected !== envelopeSha256) throw new AppError('errors:sync.metadataMismatch');
  return { version, device, deviceId, updatedAt, envelopeSha256, data } as SyncEnvelope;
}

/** Tells one snapshot in the cloud from any other. */
export function envelopeSignature({ version, updatedAt, deviceId, envelopeSha256 }: SignedFields): string {
  return `v:${version}|t:${updatedAt ?? 0}|d:${deviceId?.trim() ?? ''}|h:${envelopeSha256?.trim() ?? ''}`;
}

/** Signatures of older clients lack the digest. */
export const matchesEnvelopeSignature = (signature: string, envelope: SignedFields): boolean =>
  signature === envelopeSignature(envelope) ||
  (signature.endsWith('|h:') && signature === envelopeSignature({ ...envelope, envelopeSha256: '' }));

type SignedFields = Pick<SyncEnvelope, 'version'> &
  Partial<Pick<SyncEnvelope, 'updatedAt' | 'deviceId' | 'envelopeSha256'>>;
