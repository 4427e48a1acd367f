import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getJSONValue } from '#core/database/json-values.ts';
import { asPlainRecord } from '#core/plain-record.ts';

/**
 * One record that all devices share, with a part for each owner: appearance, ai, zorvane, terminal, privacy, sftp.
 * Whoever changes a part writes the others back as they were, and sets `updatedAt`.
 */
export const sharedSettingsKey = 'settings_shared';

export const readSharedSettings = async (handle: DatabaseHandle): Promise<Record<string, unknown>> =>
  asPlainRecord(await getJSONValue<unknown>(handle, sharedSettingsKey, null));
