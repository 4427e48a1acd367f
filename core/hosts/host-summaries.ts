import { type PayloadRow, parsePayloads } from '../database/payload.ts';
import { openVelmoraDatabase } from '../database/velmora-database.ts';
import type { Host } from './host.ts';
import { hostDefaults } from './host-records.ts';

/** What lists show of a host, and how it is reached. */
export type HostSummary = Pick<
  Host,
  | 'id'
  | 'name'
  | 'address'
  | 'port'
  | 'protocol'
  | 'username'
  | 'groupId'
  | 'customId'
  | 'logo'
  | 'serialPort'
  | 'remark'
  | 'detectedOS'
  | 'connectMode'
  | 'jumpHostIds'
>;

/** In the order of `summaryOf`. */
const paths = `'$.id', '$.name', '$.address', '$.port', '$.protocol', '$.username', '$.groupId', '$.customId',
  '$.logo', '$.serialPort', '$.remark', '$.detectedOS', '$.connectMode', '$.jumpHostIds'`;

/** In the order of `listHosts`. A library may hold thousands, and whole records would take three times as long. */
export async function listHostSummaries(): Promise<HostSummary[]> {
  const database = await openVelmoraDatabase();
  const rows = await database.all<PayloadRow>(
    `SELECT CASE WHEN json_valid(payload) THEN json_extract(payload, ${paths}) END AS payload
     FROM hosts ORDER BY groupId, orderIndex, createdAt`,
  );
  return parsePayloads<StoredSummary>(rows).map(summaryOf);
}

/** A field that the record lacks comes as null. */
type StoredSummary = [
  id: string,
  name: string,
  address: string,
  port: number,
  protocol: Host['protocol'] | null,
  username: string | null,
  groupId: string | null,
  customId: string | null,
  logo: string | null,
  serialPort: string | null,
  remark: string | null,
  detectedOS: string | null,
  connectMode: Host['connectMode'] | null,
  jumpHostIds: string[] | null,
];

function summaryOf([
  id,
  name,
  address,
  port,
  protocol,
  username,
  groupId,
  customId,
  logo,
  serialPort,
  remark,
  detectedOS,
  connectMode,
  jumpHostIds,
]: StoredSummary): HostSummary {
  return {
    id,
    name,
    address,
    port,
    protocol: protocol ?? hostDefaults.protocol,
    username: username ?? undefined,
    groupId: groupId ?? hostDefaults.groupId,
    customId: customId ?? undefined,
    logo: logo ?? undefined,
    serialPort: serialPort ?? undefined,
    remark: remark ?? undefined,
    detectedOS: detectedOS ?? undefined,
    connectMode: connectMode ?? hostDefaults.connectMode,
    jumpHostIds: jumpHostIds ?? undefined,
  };
}
