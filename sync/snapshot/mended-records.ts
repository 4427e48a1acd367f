import { sharedState } from '#platform/shared-state.ts';

/** Names of records that were damaged on this device, until the user has heard of it. */
export const mendedRecords = sharedState<string[]>('sync/mended', []);
