import { parseForeignJSON } from '#contract/foreign-json.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { AppError } from '#core/errors/app-error.ts';
import { isPlainRecord } from '#core/plain-record.ts';
import { sha256 } from './sha256.ts';

export type SyncEnvelopeMeta = Omit<SyncEnvelope, 'data'>;

/** Beside the data file, for clients that keep the two apart. */
export const syncMetaObjectKey = 'sync.meta.json';

/** What the data file holds, of an older client perhaps only `data`. */
export function parseEnvelopePayload(text: string): Partial<SyncEnvelope> & Pick<SyncEnvelope, 'data'> {
  const payload = parseRecord(text);
  if (typeof payload?.data !== 'string' || !payload.data) throw new AppError('errors:sync.invalidEnvelope');
  return payload as ReturnType<typeof parseEnvelopePayload>;
}

export const serializeEnvelopePayload = (envelope: SyncEnvelope): string => JSON.stringify(envelope);

export function envelopeMeta({ data, ...meta }: SyncEnvelope): SyncEnvelopeMeta {
  return meta;
}

/** Checks the digest. The metadata counts only where the data file has none of its own. */
export const combineEnvelope = async (dataText: string, metaText?: string | null): Promise<SyncEnvelope> =>
  checkEnvelope(parseEnvelopePayload(dataText), metaText);

/** The same for what is parsed already. */
export async function checkEnvelope(
  payload: Partial<SyncEnvelope>,
  metaText?: string | null,
): Promise<SyncEnvelope> {
  const { data } = payload;
  if (typeof data !== 'string' || !data) throw new AppError('errors:sync.invalidEnvelope');
  const isWhole = typeof payload.version === 'number' && payload.version > 0;
  const meta = isWhole || !metaText ? payload : parseRecord(metaText);
  const version = meta?.version;
  if (!meta || typeof version !== 'number' || !(version > 0)) {
    throw new AppError('errors:sync.invalidMetadata');
  }
  const { device, deviceId, updatedAt, envelopeSha256: expected } = meta as SyncEnvelope;
  const envelopeSha256 = await sha256(data);
  if (expected && expected !== envelopeSha256) throw new AppError('errors:sync.metadataMismatch');
  return { version, device, deviceId, updatedAt, envelopeSha256, data };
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

/** It has six. Later versions may have more. */
const mostFields = 1000;

/** The parser's own message would quote what a server has sent. */
function parseRecord(text: string): Record<string, unknown> | null {
  try {
    const value = parseForeignJSON(text, mostFields);
    return isPlainRecord(value) ? value : null;
  } catch {
    return null;
  }
}
