import { type PayloadRow, parsePayloads } from '../database/payload.ts';
import { openVelmoraDatabase } from '../database/velmora-database.ts';
import type { Host } from './host.ts';
import { hostDefaults } from './host-records.ts';

/** What lists show of a host, and how it is reached. */
export type HostSummary = Pick<Host, SummaryField>;

const summaryFields = [
  'id',
  'name',
  'address',
  'port',
  'protocol',
  'username',
  'groupId',
  'customId',
  'logo',
  'serialPort',
  'remark',
  'detectedOS',
  'connectMode',
  'jumpHostIds',
] as const satisfies (keyof Host)[];

type SummaryField = (typeof summaryFields)[number];

/** In the order of `listHosts`. A library may hold thousands, and whole records would take three times as long. */
export async function listHostSummaries(): Promise<HostSummary[]> {
  const paths = summaryFields.map((name) => `'$.${name}'`).join();
  const database = await openVelmoraDatabase();
  const rows = await database.all<PayloadRow>(
    `SELECT CASE WHEN json_valid(payload) THEN json_extract(payload, ${paths}) END AS payload
     FROM hosts ORDER BY groupId, orderIndex, createdAt`,
  );
  return parsePayloads<unknown[]>(rows).map((values) => {
    const host: Record<string, unknown> = {
      protocol: hostDefaults.protocol,
      groupId: hostDefaults.groupId,
      connectMode: hostDefaults.connectMode,
    };
    summaryFields.forEach((name, index) => {
      // A missing field comes as null.
      if (values[index] !== null) host[name] = values[index];
    });
    return host as HostSummary;
  });
}
