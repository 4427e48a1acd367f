import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Host } from './host.ts';

/** Whether another saved host has the same name. */
export async function hasNamesake({ id, name }: Pick<Host, 'id' | 'name'>): Promise<boolean> {
  const sql = 'SELECT 1 FROM hosts WHERE lower(trim(name)) = lower(trim(?)) AND id <> ? LIMIT 1';
  return Boolean(await (await openVelmoraDatabase()).first(sql, [name, id]));
}
