import { isPlainRecord } from '#contract/plain-record.ts';
import { reportError } from '#core/errors/report-error.ts';

export interface PayloadRow {
  payload: string;
}

/**
 * Null for a damaged record: it is reported and left alone, so that it hides none of the others. Where other clients have
 * written null, the field is missing.
 */
export function parsePayload<Stored extends object>(row: PayloadRow | null): Stored | null {
  if (!row) return null;
  try {
    const value: unknown = JSON.parse(row.payload);
    if (isPlainRecord(value)) for (const name in value) if (value[name] === null) delete value[name];
    if (typeof value === 'object' && value !== null) return value as Stored;
  } catch {
    // The parser's message would quote the record in the log.
  }
  reportError(new Error('A stored record is damaged.'));
  return null;
}

export const parsePayloads = <Stored extends object>(rows: PayloadRow[]): Stored[] =>
  rows.map((row) => parsePayload<Stored>(row)).filter((stored) => stored !== null);

/** SQL for a field of the payload. One damaged record would make a bare look-up fail for the whole table. */
export const payloadField = (name: string): string =>
  `CASE WHEN json_valid(payload) THEN payload ->> '${name}' END`;
