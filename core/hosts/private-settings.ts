import type { DatabaseHandle } from '#contract/platform/database.ts';
import { hostSecrets, readSecrets } from '#core/database/record-secrets.ts';
import { unlessUnreadable } from '#core/database/unreadable-secret.ts';
import type { Host } from './host.ts';

/** What may hold the user's tokens: stored with the host's secrets, and everywhere else a part of its record. */
type PrivateSettings = Pick<Host, 'startupCommand' | 'environment'>;

/** As the secrets hold them. Undefined keeps what is stored, an empty text removes it. */
type PrivateTexts = { [Name in keyof PrivateSettings]?: string | undefined };

export const privateTexts = ({ startupCommand, environment }: PrivateSettings): PrivateTexts => ({
  startupCommand,
  environment: environment && (Object.keys(environment).length > 0 ? JSON.stringify(environment) : ''),
});

export const withPrivateTexts = <Record extends object>(
  record: Record,
  { startupCommand, environment }: PrivateTexts,
): Record & PrivateSettings => ({
  ...record,
  ...(startupCommand && { startupCommand }),
  // An earlier version has sealed the null that some clients write for none.
  ...(environment && environment !== 'null' && { environment: JSON.parse(environment) }),
});

/** None where they can't be read: the host can still be opened and edited, and saving it leaves them alone. */
export const readPrivateTexts = async (handle: DatabaseHandle, id: string): Promise<PrivateTexts> =>
  (await readSecrets(handle, hostSecrets, id, ['startupCommand', 'environment']).catch(unlessUnreadable)) ??
  {};
