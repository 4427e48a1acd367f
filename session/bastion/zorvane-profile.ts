import { isPlainRecord } from '#contract/plain-record.ts';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import type { HTTPHeader } from '#contract/ssh/connection.ts';
import { readList, readText, readTrimmedText, recordReader } from '#core/record-reader.ts';

export interface ZorvaneSettings {
  /** Empty when there are no profiles. */
  activeProfileId: string;
  /** In the user's order. */
  profiles: ZorvaneProfile[];
}

/** A registered instance of the bastion server Zorvane. Unknown texts are empty. */
export interface ZorvaneProfile extends Omit<BastionAccess, 'token'> {
  id: string;
  name: string;
  /** Without a slash at its end. */
  baseUrl: string;
  apiToken: string;
  apiTokenId: string;
  accountUsername: string;
  accountEmail: string;
  /** The private key that is registered at the instance. Empty: each connection gets a login of its own. */
  credentialId: string;
  managedKeyName: string;
  managedKeyFingerprint: string;
  /** The SSH gateway. Empty: the host of `baseUrl`. */
  sshHost: string;
  sshPort: number;
  /** SSH travels through `baseUrl`, not straight to the gateway. */
  sshProxyEnabled: boolean;
  /** Kept for other clients, as is the next one. */
  rdpHost: string;
  rdpPort: number;
  /** The file's name, for display. */
  mtlsP12Name: string;
  /** The secrets can't be read at the moment. Here they are empty; saving them so leaves the stored ones alone. */
  isLocked?: true;
}

/** What lists show of an instance. */
export interface ZorvaneInstance
  extends Pick<
    ZorvaneProfile,
    'id' | 'name' | 'baseUrl' | 'accountUsername' | 'credentialId' | 'sshPort' | 'sshProxyEnabled'
  > {
  /** It has let this app in. */
  isConnected: boolean;
}

export interface ZorvaneInstances {
  activeProfileId: string;
  profiles: ZorvaneInstance[];
}

const isTrue = (value: unknown): boolean => value === true;
const portOr = (usual: number) => (value: unknown) =>
  typeof value === 'number' && value >= 1 ? Math.trunc(value) : usual;
const readHeader = recordReader<HTTPHeader>({ name: readTrimmedText, value: readText });

/** A complete profile out of anything. */
export const normalizeZorvaneProfile = (value: unknown): ZorvaneProfile => ({
  ...readProfile(value),
  ...(isPlainRecord(value) && value.isLocked === true && { isLocked: true }),
});

const readProfile = recordReader<Omit<ZorvaneProfile, 'isLocked'>>({
  id: readTrimmedText,
  name: readTrimmedText,
  baseUrl: (value) => readTrimmedText(value).replace(/\/+$/, ''),
  apiToken: readText,
  apiTokenId: readText,
  accountUsername: readText,
  accountEmail: readText,
  credentialId: readText,
  managedKeyName: readText,
  managedKeyFingerprint: readText,
  sshHost: readText,
  sshPort: portOr(2022),
  sshProxyEnabled: (value) => value !== false,
  rdpHost: readText,
  rdpPort: portOr(3390),
  basicAuthEnabled: isTrue,
  basicAuthUsername: readTrimmedText,
  basicAuthPassword: readText,
  insecureSkipVerify: isTrue,
  mtlsEnabled: isTrue,
  mtlsP12Data: readTrimmedText,
  mtlsP12Password: readText,
  mtlsP12Name: readTrimmedText,
  upstreamProxyEnabled: isTrue,
  upstreamProxyType: (value) => (value === 'socks5' ? 'socks5' : 'http'),
  upstreamProxyAddress: readTrimmedText,
  upstreamProxyPort: portOr(8080),
  upstreamProxyUsername: readTrimmedText,
  upstreamProxyPassword: readText,
  customHeaders: (value) =>
    readList(value)
      .map(readHeader)
      .filter(({ name }) => name),
});

/** Profiles without an id are dropped, and so is a second one with the same: their secrets would mix. */
export function normalizeZorvaneSettings(value: unknown): ZorvaneSettings {
  const stored = isPlainRecord(value) ? value : {};
  const profiles = new Map<string, ZorvaneProfile>();
  for (const profile of readList(stored.profiles).map(normalizeZorvaneProfile)) {
    if (profile.id && !profiles.has(profile.id)) profiles.set(profile.id, profile);
  }
  const chosen = readText(stored.activeProfileId);
  const activeProfileId = profiles.has(chosen) ? chosen : ([...profiles.keys()][0] ?? '');
  return { activeProfileId, profiles: [...profiles.values()] };
}

export const getActiveZorvaneProfile = <Profile extends { id: string }>({
  activeProfileId,
  profiles,
}: {
  activeProfileId: string;
  profiles: readonly Profile[];
}): Profile | undefined => profiles.find(({ id }) => id === activeProfileId) ?? profiles[0];

export const getZorvaneProfileLabel = ({ name, baseUrl }: Pick<ZorvaneProfile, 'name' | 'baseUrl'>): string =>
  name || URL.parse(baseUrl)?.host || baseUrl || 'Zorvane';
