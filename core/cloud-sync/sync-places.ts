import type { CloudSyncConfig, CloudSyncProviderId } from '#contract/ssh/sync-config.ts';

export const defaultGitDirectory = 'velmora';
export const defaultS3Directory = 'velmora';
export const defaultWebDAVDirectory = '/velmora';
/** For FTP and SFTP. */
export const defaultRemoteSyncDirectory = '/velmora';

/** How a place writes its folder: `relative` to a repository, `remote` from the root on, or as the beginning of a name. */
export type SyncFolderKind = 'relative' | 'remote' | 's3';

/** What a field of a place's settings is, with the value that it begins with. */
type Role<Value> =
  /** How one gets there: it may change while the place stays the same. */
  | { is: 'detail'; standard: Value }
  /** Two places are the same when all of these are. Blanks around an address mean nothing. */
  | { is: 'identity' | 'address'; standard: Value }
  | { is: 'folder'; standard: Value; kind: SyncFolderKind };

interface Secret {
  /** Stored apart, sealed. */
  is: 'secret';
}

type SecretName = `${string}${'password' | 'passphrase' | 'token' | 'secret' | 'privatekey'}${string}`;

type Fields<Settings> = {
  [Field in keyof Settings & string]: Lowercase<Field> extends SecretName ? Secret : Role<Settings[Field]>;
};

/** The parts of the configuration that tell of a place. The official service needs none. */
export type SyncPlaceName = Exclude<CloudSyncProviderId, 'official' | 'local_folder'> | 'localFolder';

const detail = <Value>(standard: Value) => ({ is: 'detail', standard }) as const;
const identity = <Value>(standard: Value) => ({ is: 'identity', standard }) as const;
const address = { is: 'address', standard: '' } as const;
const secret = { is: 'secret' } as const;
const folder = (kind: SyncFolderKind, standard: string) => ({ is: 'folder', kind, standard }) as const;

const proxy = {
  proxyEnabled: detail(false),
  proxyUrl: detail(''),
  proxyUsername: detail(''),
  proxyPassword: secret,
};
const remoteFolder = folder('remote', defaultRemoteSyncDirectory);

/** All that the app knows of each place, apart from its form. Every field of the settings has to say what it is. */
const syncPlaces: { [Name in SyncPlaceName]: Fields<CloudSyncConfig[Name]> } = {
  github: {
    repository: address,
    branch: address,
    dir: folder('relative', defaultGitDirectory),
    token: secret,
    ...proxy,
  },
  git: {
    remoteUrl: address,
    branch: address,
    dir: folder('relative', defaultGitDirectory),
    username: address,
    password: secret,
    ...proxy,
  },
  webdav: {
    url: address,
    username: identity(''),
    password: secret,
    dir: folder('remote', defaultWebDAVDirectory),
  },
  s3: {
    endpoint: address,
    region: detail(''),
    bucket: identity(''),
    dir: folder('s3', defaultS3Directory),
    accessKeyId: identity(''),
    secretAccessKey: secret,
    usePathStyle: detail(false),
  },
  icloud: { directoryId: identity(''), displayName: detail('') },
  localFolder: { root: identity(''), directoryId: identity(''), displayName: detail('') },
  ftp: { host: address, username: identity(''), password: secret, dir: remoteFolder, port: identity(21) },
  sftp: {
    host: address,
    username: identity(''),
    password: secret,
    dir: remoteFolder,
    port: identity(22),
    authType: detail('password'),
    privateKey: secret,
    passphrase: secret,
  },
};

export const syncPlaceNames = Object.keys(syncPlaces) as SyncPlaceName[];

/** Null for the official service. */
export const placeOfProvider = (provider: CloudSyncProviderId): SyncPlaceName | null => {
  if (provider === 'official') return null;
  return provider === 'local_folder' ? 'localFolder' : provider;
};

export type SyncPlaceSettings = Pick<CloudSyncConfig, SyncPlaceName>;

export const defaultPlaceSettings = (): SyncPlaceSettings =>
  Object.fromEntries(
    syncPlaceNames.map((name) => [
      name,
      Object.fromEntries(
        fieldsOf(name).map(([field, role]) => [field, role.is === 'secret' ? '' : role.standard]),
      ),
    ]),
  ) as unknown as SyncPlaceSettings;

export const fieldsOf = (name: SyncPlaceName): [field: string, role: Role<unknown> | Secret][] =>
  Object.entries(syncPlaces[name]);

/** The fields of a place that are stored apart. */
export const secretFieldsOf = (name: SyncPlaceName): string[] =>
  fieldsOf(name).flatMap(([field, role]) => (role.is === 'secret' ? field : []));

/** What screens may know of a configuration whose secrets nobody edits: these are empty then. */
export function withoutSecrets(config: CloudSyncConfig): CloudSyncConfig {
  const { lastSyncData, lastSyncAssetLogos, lastSyncLineage, passphraseCheck, ...shown } = config;
  const places = syncPlaceNames.map((name) => [
    name,
    { ...config[name], ...Object.fromEntries(secretFieldsOf(name).map((field) => [field, ''])) },
  ]);
  return { ...shown, ...Object.fromEntries(places) };
}
