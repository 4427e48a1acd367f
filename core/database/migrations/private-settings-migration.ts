import type { DatabaseHandle } from '#contract/platform/database.ts';

/**
 * Before version 6 startup commands and environments stood in the records, in clear. They are sealed next. An earlier version
 * that has run again since didn't see the sealed ones: what it has left out still holds.
 */
export async function movePrivateSettings(handle: DatabaseHandle): Promise<void> {
  await handle.script(`
    INSERT INTO host_secrets (hostId, startupCommand, environment, updatedAt)
    SELECT id, 'plain:v1:' || nullif(payload ->> '$.startupCommand', ''),
      'plain:v1:' || nullif(nullif(payload -> '$.environment', '{}'), 'null'), updatedAt
    FROM hosts WHERE ${holdsPrivateSettings}
    ON CONFLICT DO UPDATE SET startupCommand = coalesce(excluded.startupCommand, startupCommand),
      environment = coalesce(excluded.environment, environment);
    UPDATE hosts SET payload = json_remove(payload, '$.startupCommand', '$.environment') WHERE ${holdsPrivateSettings};
  `);
}

/** Some clients write null for no environment. */
export const holdsPrivateSettings = `json_valid(payload) AND (payload ->> '$.startupCommand' <> '' OR payload -> '$.environment' NOT IN ('{}', 'null'))`;
