import { cloudSyncConfigKey } from './cloud-sync-config-record.ts';

const tables = ['hosts', 'credentials', 'network_proxies', 'snippets', 'snippet_groups'];
const lists = `'host_groups', 'sftp_favorite_paths'`;

/** A damaged configuration stays as it is. */
const mark = `
  UPDATE app_kv SET value = json_set(value, '$.localDirty', json('true'),
    '$.localDirtyAt', max(coalesce(value ->> 'localDirtyAt', 0), CAST(unixepoch('subsec') * 1000 AS INTEGER)))
  WHERE key = '${cloudSyncConfigKey}'
    AND CASE WHEN json_valid(value) THEN json_type(value) = 'object' AND NOT coalesce(value ->> 'localDirty', 0) END;`;

/**
 * Marks the sync configuration in the transaction that changes a record: should the app die before the change is
 * announced, the next download would otherwise overwrite it. The shared settings are not among them, since some of
 * their fields belong to this device alone. The triggers last as long as the connection, so migrations run without them.
 */
export const markChangedRecords = ['INSERT', 'UPDATE', 'DELETE']
  .flatMap((event) => [
    ...tables.map(
      (table) =>
        `CREATE TEMP TRIGGER IF NOT EXISTS mark_${table}_${event} AFTER ${event} ON main.${table} BEGIN ${mark} END;`,
    ),
    `CREATE TEMP TRIGGER IF NOT EXISTS mark_lists_${event} AFTER ${event} ON main.app_kv
     WHEN ${event === 'DELETE' ? 'OLD' : 'NEW'}.key IN (${lists}) BEGIN ${mark} END;`,
  ])
  .join('\n');
