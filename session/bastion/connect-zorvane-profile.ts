import { AppError } from '#core/errors/app-error.ts';
import { type Opened, shownLive } from '#core/local-data/edit-conflict.ts';
import { readTrimmedText } from '#core/record-reader.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { upsertManagedKey } from './managed-key.ts';
import { reachZorvane, requestZorvaneJSON } from './request-zorvane-json.ts';
import { saveZorvaneProfile } from './save-zorvane-profile.ts';
import { authorizeInBrowser, newAuthorization } from './zorvane-authorizations.ts';
import { normalizeZorvaneProfile, type ZorvaneProfile } from './zorvane-profile.ts';

interface ConnectOptions {
  /** Gives it up: nothing is stored then, and it rejects. */
  signal?: AbortSignal;
  /** Whether the instance is then the active one. */
  isChosen?: boolean;
}

/** The user allows the app at the instance, in the browser. `opened` is what the form began with. */
export async function connectZorvaneProfile(
  edited: ZorvaneProfile,
  opened: ZorvaneProfile | null = null,
  { signal, isChosen = true }: ConnectOptions = {},
): Promise<void> {
  const address = readServiceURL(edited.baseUrl);
  const { baseUrl } = normalizeZorvaneProfile(edited);
  // Else the user would wait for a page that never comes.
  await reachZorvane(normalizeZorvaneProfile(edited));
  signal?.throwIfAborted();
  const { token, tokenId } = await authorize(baseUrl, signal);
  const profile = normalizeZorvaneProfile({
    ...edited,
    id: edited.id || createVelmoraId(),
    name: edited.name.trim() || address.host,
    sshHost: edited.sshHost.trim() || address.hostname,
    apiToken: token,
    apiTokenId: tokenId,
    isLocked: undefined,
  });
  const account = await requestZorvaneJSON(profile, 'GET /api/account/info');
  const accountUsername = readTrimmedText(account?.username);
  if (!accountUsername) throw new AppError('errors:zorvane.accountUsernameMissing');
  const accountEmail = readTrimmedText(account?.email);
  const connected = { ...profile, accountUsername, accountEmail, ...(await upsertManagedKey(profile)) };
  signal?.throwIfAborted();
  await saveZorvaneProfile(connected, opened && shownLive(opened), isChosen);
}

/** For a connected instance whose address is still the same. Another private key is registered there first. */
export async function saveConnectedZorvaneProfile(
  opened: Opened<ZorvaneProfile>,
  edited: ZorvaneProfile,
): Promise<void> {
  const stored = opened.content;
  const { managedKeyName, managedKeyFingerprint } = stored;
  const key =
    stored.credentialId === edited.credentialId
      ? { managedKeyName, managedKeyFingerprint }
      : await upsertManagedKey(edited);
  await saveZorvaneProfile({ ...edited, ...key }, opened);
}

async function authorize(baseUrl: string, signal?: AbortSignal) {
  const request = newAuthorization();
  const { state, redirectURI: callback } = request;
  const query = new URLSearchParams({ callback, state, name: 'Velmora' });
  const returned = await authorizeInBrowser(`${baseUrl}/api/oauth/authorize?${query}`, request, signal);
  const token = readTrimmedText(returned.get('token'));
  if (!token) throw new AppError('errors:zorvane.authTokenMissing');
  return { token, tokenId: readTrimmedText(returned.get('token_id')) };
}

function readServiceURL(text: string): URL {
  const url = URL.parse(text.trim());
  if (!url) throw new AppError('errors:zorvane.invalidServiceUrl');
  if (!/^https?:$/.test(url.protocol) || !url.hostname) throw new AppError('errors:zorvane.serviceUrlHttp');
  return url;
}
