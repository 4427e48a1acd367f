// Runs on a simulated device: changes of its library, as the app's own stores make them.

import type { DatabaseHandle } from '#contract/platform/database.ts';
import { deleteCredential } from '#core/credentials/credential-store.host.ts';
import { credentialSecrets, hostSecrets, writeSecrets } from '#core/database/record-secrets.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import {
  createHostGroup,
  deleteHostGroup,
  listHostGroups,
  updateHostGroup,
} from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroups } from '#core/hosts/host-group-tree.ts';
import { deleteHost } from '#core/hosts/host-store.host.ts';
import { saveSFTPFavoritePath } from '#core/hosts/sftp-favorites.host.ts';
import { shownLive } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import { deleteNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { asPlainRecord } from '#core/plain-record.ts';
import { saveZorvaneProfile } from '#session/bastion/save-zorvane-profile.ts';
import { getZorvaneSettings } from '#session/bastion/stored-zorvane-settings.ts';
import type { ZorvaneProfile } from '#session/bastion/zorvane-profile.ts';
import { deleteZorvaneProfile } from '#session/bastion/zorvane-settings.host.ts';

/** Every change gives a record a name that it never had: so it can be told later what became of it. */
export interface Change {
  /** Kind and id. */
  record: string;
  /** The name that this device had for it; null for a new one. */
  before: string | null;
  /** Null when it was deleted. */
  after: string | null;
  /** Other records that it refers to from now on. */
  uses?: string[];
}

export const tables = {
  hosts: 'hosts',
  credentials: 'credentials',
  networkProxies: 'network_proxies',
  snippets: 'snippets',
  portForwards: 'port_forwards',
  terminalThemes: 'terminal_themes',
} as const;

type Kind = keyof typeof tables;

const columns: Record<Kind, string[]> = {
  hosts: ['name', 'address', 'port', 'groupId', 'createdAt', 'updatedAt'],
  credentials: ['name', 'username', 'authType', 'createdAt', 'updatedAt'],
  networkProxies: [],
  snippets: ['name', 'groupId', 'createdAt', 'updatedAt'],
  portForwards: ['updatedAt'],
  terminalThemes: ['updatedAt'],
};

interface Stored {
  id: string;
  name: string;
  [field: string]: unknown;
}

/** The numbers, from 0 to 1, decide what happens. Null: there was nothing to change that way. */
export async function changeLibrary(name: string, numbers: number[]): Promise<Change | null> {
  const [what = 0, pick = 0, other = 0, third = 0] = numbers;
  const kinds = Object.keys(tables) as Kind[];
  const kind = kinds[Math.floor(pick * kinds.length)] as Kind;
  if (what < 0.3) return create(kind, name, other, third);
  if (what < 0.7) return rename(kind, name, other);
  if (what < 0.8) return remove(kind, other);
  if (what < 0.85) return other < 0.3 ? changeSettings(name) : changeBastions(name, third);
  return rearrange(name, what, other, third);
}

const create = localDataMutation(
  async (handle, kind: Kind, name: string, one: number, two: number): Promise<Change> => {
    const now = Date.now();
    const credential = await anyRecord(handle, 'credentials', one);
    const proxy = await anyRecord(handle, 'networkProxies', two);
    const host = await anyRecord(handle, 'hosts', two);
    const fields: Record<Kind, object> = {
      hosts: {
        address: 'a',
        port: 22,
        groupId: '',
        ...(credential && one < 0.7 && { authMode: 'credential', credentialId: credential.id }),
        ...(proxy && two < 0.7 && { connectMode: 'proxy', proxyId: proxy.id }),
        ...(host && two > 0.9 && { connectMode: 'jump', jumpHostIds: [host.id] }),
      },
      credentials: { username: 'root', authType: 'password' },
      networkProxies: { type: 'http', address: name, port: 1, username: '' },
      snippets: { content: 'ls', groupId: '', order: 0 },
      portForwards: { type: 'local', hostId: host?.id ?? '', localPort: 1, remoteHost: 'a', remotePort: 1 },
      terminalThemes: {},
    };
    const record = { id: name, name, createdAt: now, updatedAt: now, ...fields[kind] };
    await write(handle, kind, record);
    return { record: `${kind}/${name}`, before: null, after: name, uses: usesOf(record) };
  },
);

const rename = localDataMutation(async (handle, kind: Kind, name: string, pick: number) => {
  const stored = await anyRecord(handle, kind, pick);
  if (!stored) return null;
  await write(handle, kind, { ...stored, name, updatedAt: Date.now() });
  return { record: `${kind}/${stored.id}`, before: stored.name, after: name };
});

function usesOf(record: Record<string, unknown>): string[] {
  const { credentialId, proxyId, hostId, jumpHostIds = [] } = record;
  return [
    ...(credentialId ? [`credentials/${credentialId}`] : []),
    ...(proxyId ? [`networkProxies/${proxyId}`] : []),
    ...[hostId, ...(jumpHostIds as string[])].filter(Boolean).map((id) => `hosts/${id}`),
  ];
}

async function remove(kind: Kind, pick: number): Promise<Change | null> {
  const stored = await anyRecord(await openVelmoraDatabase(), kind, pick);
  if (!stored) return null;
  const deleted = { record: `${kind}/${stored.id}`, before: stored.name, after: null };
  // The stores refuse what is in use.
  const byStore = { hosts: deleteHost, credentials: deleteCredential, networkProxies: deleteNetworkProxy };
  const wasDeleted =
    kind in byStore
      ? await byStore[kind as keyof typeof byStore](stored.id).then(
          () => true,
          () => false,
        )
      : await deleteRow(kind, stored.id);
  return wasDeleted ? deleted : null;
}

const deleteRow = localDataMutation(async (handle, kind: Kind, id: string) => {
  await handle.run(`DELETE FROM ${tables[kind]} WHERE id = ?`, [id]);
  return true;
});

const changeSettings = localDataMutation(async (handle, name: string): Promise<Change> => {
  const terminal = asPlainRecord((await readSharedSettings(handle)).terminal);
  await writeSharedSettings(handle, 'terminal', { ...terminal, token: name });
  return { record: 'settings/terminal', before: (terminal.token as string | undefined) ?? null, after: name };
});

/** Records within the settings, with secrets of their own. */
async function changeBastions(name: string, pick: number): Promise<Change | null> {
  const { profiles } = await getZorvaneSettings();
  const stored = profiles[Math.floor(pick * 2 * profiles.length)];
  const record = `settings/${stored?.id ?? name}`;
  const before = stored?.name ?? null;
  if (stored && pick > 0.35) {
    await deleteZorvaneProfile(stored.id);
    return { record, before, after: null };
  }
  const changed = { id: name, ...stored, name, apiToken: `secret of ${name}` };
  await saveZorvaneProfile(changed as ZorvaneProfile, stored ? shownLive(stored) : null);
  return { record, before, after: name };
}

/** Groups, places and favourites: all devices have to agree on them, but no name tells what became of a move. */
async function rearrange(name: string, what: number, one: number, two: number): Promise<Change | null> {
  const groups = flattenHostGroups(await listHostGroups());
  const anyGroup = (pick: number) => [...groups.keys()][Math.floor(pick * groups.size)] ?? '';
  const host = await anyRecord(await openVelmoraDatabase(), 'hosts', one);
  const actions = [
    () => createHostGroup(name, two < 0.5 ? anyGroup(one) : ''),
    () => {
      const moved = groups.get(anyGroup(one));
      return moved && updateHostGroup(moved.id, { name: moved.name, parentId: anyGroup(two) });
    },
    () => deleteHostGroup(anyGroup(one), ''),
    () => host && moveHost(host.id, anyGroup(two)),
    () => host && moveHost(host.id, anyGroup(two)),
    () => host && saveSFTPFavoritePath(`host:${host.id}`, `/${Math.floor(two * 5)}`, name),
  ];
  const chosen = Math.floor((what - 0.85) * (actions.length / 0.15));
  await Promise.resolve(actions[chosen]?.()).catch(() => {});
  const isFavorite = chosen === actions.length - 1 && host;
  return isFavorite ? { record: '', before: null, after: null, uses: [`hosts/${host.id}`] } : null;
}

const moveHost = localDataMutation(async (handle, id: string, groupId: string) => {
  await handle.run(
    "UPDATE hosts SET groupId = ?1, payload = json_set(payload, '$.groupId', ?1) WHERE id = ?2",
    [groupId, id],
  );
});

export async function listHostNames(): Promise<string[]> {
  const rows = await (await openVelmoraDatabase()).all<{ name: string }>('SELECT name FROM hosts');
  return rows.map(({ name }) => name);
}

async function anyRecord(handle: DatabaseHandle, kind: Kind, pick: number): Promise<Stored | null> {
  const rows = await handle.all<{ payload: string }>(`SELECT payload FROM ${tables[kind]} ORDER BY id`);
  const row = rows[Math.floor(pick * rows.length)];
  return row ? JSON.parse(row.payload) : null;
}

/** Of a record with that name, so that a mixture of two versions would show. Some have none. */
export const secretOf = (name: unknown): string => (/5$/.test(String(name)) ? '' : `secret of ${name}`);

async function write(handle: DatabaseHandle, kind: Kind, record: Stored): Promise<void> {
  const names = ['id', 'payload', ...columns[kind]];
  const values = [record.id, JSON.stringify(record), ...columns[kind].map((name) => record[name] as string)];
  await handle.run(
    `INSERT INTO ${tables[kind]} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})
     ON CONFLICT DO UPDATE SET ${names.map((name) => `${name} = excluded.${name}`).join(', ')}`,
    values,
  );
  const now = Date.now();
  const secret = { password: secretOf(record.name) };
  if (kind === 'hosts') await writeSecrets(handle, hostSecrets, record.id, secret, now);
  if (kind === 'credentials') await writeSecrets(handle, credentialSecrets, record.id, secret, now);
  if (kind === 'networkProxies') {
    await handle.secrets.write(`network_proxies/${record.id}/password`, secret.password);
  }
}
