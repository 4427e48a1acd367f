// Runs on a simulated device: changes of its library, as the app's own stores make them.

import { asPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { deleteCredential } from '#core/credentials/credential-store.host.ts';
import { credentialSecrets, hostSecrets, writeSecrets } from '#core/database/record-secrets.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Host, HostInput } from '#core/hosts/host.ts';
import {
  createHostGroup,
  deleteHostGroup,
  listHostGroups,
  updateHostGroup,
} from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroups } from '#core/hosts/host-group-tree.ts';
import { deleteHost, getHost, saveHost } from '#core/hosts/host-store.host.ts';
import { saveSFTPFavoritePath } from '#core/hosts/sftp-favorites.host.ts';
import { EditConflict, type Opened, shownLive } from '#core/local-data/edit-conflict.ts';
import { localDataMutation } from '#core/local-data/local-data-mutation.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { readSharedSettings, writeSharedSettings } from '#core/local-data/shared-settings.ts';
import { deleteNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { saveZorvaneProfile } from '#session/bastion/save-zorvane-profile.ts';
import { getZorvaneSettings } from '#session/bastion/stored-zorvane-settings.ts';
import type { ZorvaneProfile } from '#session/bastion/zorvane-profile.ts';
import { deleteZorvaneProfile } from '#session/bastion/zorvane-settings.host.ts';
import { exportSyncData } from '#sync/snapshot/export-sync-data.ts';

/** Every change gives a field a text that nothing ever had: so it can be told later what became of it. */
export interface Change {
  /** Kind, id and field. */
  record: string;
  /** What this device had there; null for a new record. */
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

/** What tells a version of each kind apart, field by field. With the last one a record's secrets change. */
const tellingFields: Record<Kind, string[]> = {
  hosts: ['name', 'remark', 'address'],
  credentials: ['name', 'username'],
  networkProxies: ['name', 'address'],
  snippets: ['name', 'content'],
  portForwards: ['name', 'remoteHost'],
  terminalThemes: ['name'],
};
const kinds = Object.keys(tables) as Kind[];
const textOf = (name: string, field: string) => (field === 'name' ? name : `${name}.${field}`);

/** Of a library, by kind, id and field. */
export function textsIn(library: SyncData): Map<string, string> {
  const texts = new Map<string, string>();
  for (const kind of kinds) {
    for (const record of library[kind] ?? []) {
      for (const field of tellingFields[kind]) {
        texts.set(`${kind}/${record.id} ${field}`, String(record[field]));
      }
    }
  }
  const { terminal = {}, zorvane = {} } = (library.settings ?? {}) as {
    terminal?: { token?: string };
    zorvane?: { profiles?: SyncRecord[] };
  };
  if (terminal.token) texts.set('settings/terminal name', terminal.token);
  for (const { id, name } of zorvane.profiles ?? []) texts.set(`settings/${id} name`, String(name));
  return texts;
}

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

/** The numbers, from 0 to 1, decide what happens. None: there was nothing to change that way. */
export async function changeLibrary(name: string, numbers: number[]): Promise<Change[]> {
  const [what = 0, pick = 0, other = 0, third = 0] = numbers;
  const kind = kinds[Math.floor(pick * kinds.length)] as Kind;
  if (what < 0.3 && !(await isFull(kind))) return create(kind, name, other, third);
  if (what > 0.3 && what < 0.35) return leaveFormOpen(name, other, third);
  if (what < 0.7) return edit(kind, name, other, third);
  if (what < 0.8) return remove(kind, other);
  if (what < 0.85) return other < 0.3 ? [await changeSettings(name)] : changeBastions(name, third);
  return rearrange(name, what, other, third);
}

/** Of each kind: devices shall meet at the same records, and a long run takes no longer than several short ones. */
const mostRecords = 12;

async function isFull(kind: Kind): Promise<boolean> {
  const database = await openVelmoraDatabase();
  const [{ count }] = (await database.all<{ count: number }>(
    `SELECT count(*) AS count FROM ${tables[kind]}`,
  )) as [{ count: number }];
  return count >= mostRecords;
}

const create = localDataMutation(
  async (handle, kind: Kind, name: string, one: number, two: number): Promise<Change[]> => {
    const now = Date.now();
    const credential = await anyRecord(handle, 'credentials', one);
    const proxy = await anyRecord(handle, 'networkProxies', two);
    const host = await anyRecord(handle, 'hosts', two);
    const fields: Record<Kind, object> = {
      hosts: {
        groupId: '',
        ...(credential && one < 0.7 && { authMode: 'credential', credentialId: credential.id }),
        ...(proxy && two < 0.7 && { connectMode: 'proxy', proxyId: proxy.id }),
        ...(host && two > 0.9 && { connectMode: 'jump', jumpHostIds: [host.id] }),
      },
      credentials: { authType: 'privateKey' },
      networkProxies: { type: 'http', port: 1, username: '' },
      snippets: { groupId: '', order: 0 },
      portForwards: { type: 'local', hostId: host?.id ?? '', localPort: 1, remotePort: 1 },
      terminalThemes: {},
    };
    const texts = Object.fromEntries(tellingFields[kind].map((field) => [field, textOf(name, field)]));
    const record = { id: name, name, ...texts, createdAt: now, updatedAt: now, ...fields[kind] };
    await write(handle, kind, record);
    return tellingFields[kind].map((field) => ({
      record: `${kind}/${name} ${field}`,
      before: null,
      after: textOf(name, field),
      uses: usesOf(record),
    }));
  },
);

/** One field, with all that belongs to it. */
const edit = localDataMutation(
  async (handle, kind: Kind, name: string, pick: number, which: number): Promise<Change[]> => {
    const stored = await anyRecord(handle, kind, pick);
    if (!stored) return [];
    const field = tellingFields[kind][Math.floor(which * tellingFields[kind].length)] ?? 'name';
    const after = textOf(name, field);
    await write(handle, kind, { ...stored, [field]: after, updatedAt: Date.now() });
    return [{ record: `${kind}/${stored.id} ${field}`, before: String(stored[field]), after }];
  },
);

/** The form that the user has left open, as it began. */
let openForm: Host | null = null;

/** Opens a host's form, or saves the one that was opened long ago: what has changed below it, he is asked about. */
async function leaveFormOpen(name: string, pick: number, which: number): Promise<Change[]> {
  const opened = openForm;
  if (!opened) {
    const host = await anyRecord(await openVelmoraDatabase(), 'hosts', pick);
    openForm = host && (await getHost(host.id));
    return [];
  }
  openForm = null;
  const after = textOf(name, 'remark');
  const save = (winner: Opened<HostInput>['winner']) =>
    saveHost({ ...opened, remark: after }, { content: opened, winner });
  const change = { record: `hosts/${opened.id} remark`, before: opened.remark ?? null, after };
  try {
    await save(null);
    return [change];
  } catch (error) {
    if (!(error instanceof EditConflict)) throw error;
    if (error.isDeleted || which < 0.5) return [];
    await save({ of: error.id, side: 'mine' });
    return [{ ...change, before: String(error.differences[0]?.theirs) }];
  }
}

function usesOf(record: Record<string, unknown>): string[] {
  const { credentialId, proxyId, hostId, jumpHostIds = [] } = record;
  return [
    ...(credentialId ? [`credentials/${credentialId}`] : []),
    ...(proxyId ? [`networkProxies/${proxyId}`] : []),
    ...[hostId, ...(jumpHostIds as string[])].filter(Boolean).map((id) => `hosts/${id}`),
  ];
}

async function remove(kind: Kind, pick: number): Promise<Change[]> {
  const chosen = await anyRecord(await openVelmoraDatabase(), kind, pick);
  if (!chosen) return [];
  const { id } = chosen;
  // Both at once, so that nothing comes between them: a sync can have brought another version since.
  const reading = withLocalDataAccess(async () => findRecord(await openVelmoraDatabase(), kind, id));
  const byStore = { hosts: deleteHost, credentials: deleteCredential, networkProxies: deleteNetworkProxy };
  const deletion = kind in byStore ? byStore[kind as keyof typeof byStore](id) : deleteRow(kind, id);
  // The stores refuse what is in use.
  const wasDeleted = await deletion.then(
    () => true,
    () => false,
  );
  const stored = await reading;
  if (!wasDeleted || !stored) return [];
  return tellingFields[kind].map((field) => ({
    record: `${kind}/${id} ${field}`,
    before: String(stored[field]),
    after: null,
  }));
}

const deleteRow = localDataMutation(async (handle, kind: Kind, id: string): Promise<void> => {
  await handle.run(`DELETE FROM ${tables[kind]} WHERE id = ?`, [id]);
});

const changeSettings = localDataMutation(async (handle, name: string): Promise<Change> => {
  const terminal = asPlainRecord((await readSharedSettings(handle)).terminal);
  await writeSharedSettings(handle, 'terminal', { ...terminal, token: name });
  return {
    record: 'settings/terminal name',
    before: (terminal.token as string | undefined) ?? null,
    after: name,
  };
});

/** Records within the settings, with secrets of their own. */
async function changeBastions(name: string, pick: number): Promise<Change[]> {
  const { profiles } = await getZorvaneSettings();
  const stored = profiles[Math.floor(pick * 2 * profiles.length)];
  const record = `settings/${stored?.id ?? name} name`;
  const before = stored?.name ?? null;
  if (stored && pick > 0.35) {
    const [now] = await Promise.all([getZorvaneSettings(), deleteZorvaneProfile(stored.id)]);
    const deleted = now.profiles.find(({ id }) => id === stored.id);
    return deleted ? [{ record, before: deleted.name, after: null }] : [];
  }
  const credential = await anyRecord(await openVelmoraDatabase(), 'credentials', pick * 2);
  const credentialId = credential?.id ?? '';
  const changed = { id: name, ...stored, name, credentialId, ...secretsOf('settings', name) };
  // A sync may have deleted the key meanwhile.
  return saveZorvaneProfile(changed as ZorvaneProfile, stored ? shownLive(stored) : null).then(
    () => [{ record, before, after: name, uses: usesOf({ credentialId }) }],
    () => [],
  );
}

/** Groups, places and favourites: all devices have to agree on them, but no name tells what became of a move. */
async function rearrange(name: string, what: number, one: number, two: number): Promise<Change[]> {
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
  return isFavorite ? [{ record: '', before: null, after: null, uses: [`hosts/${host.id}`] }] : [];
}

const moveHost = localDataMutation(async (handle, id: string, groupId: string) => {
  await handle.run(
    "UPDATE hosts SET groupId = ?1, payload = json_set(payload, '$.groupId', ?1) WHERE id = ?2",
    [groupId, id],
  );
});

export const listTexts = async (): Promise<string[]> => [...textsIn(await exportSyncData()).values()];

async function anyRecord(handle: DatabaseHandle, kind: Kind, pick: number): Promise<Stored | null> {
  const rows = await handle.all<{ payload: string }>(`SELECT payload FROM ${tables[kind]} ORDER BY id`);
  const row = rows[Math.floor(pick * rows.length)];
  return row ? JSON.parse(row.payload) : null;
}

async function findRecord(handle: DatabaseHandle, kind: Kind, id: string): Promise<Stored | null> {
  const row = await handle.first<{ payload: string }>(`SELECT payload FROM ${tables[kind]} WHERE id = ?`, [
    id,
  ]);
  return row ? JSON.parse(row.payload) : null;
}

const secretFields = {
  hosts: ['password', 'otpSecret'],
  credentials: ['privateKey', 'passphrase'],
  networkProxies: ['password'],
  settings: ['apiToken', 'basicAuthPassword', 'mtlsP12Password'],
};

/** All belong to the text in the last telling field, so that a mixture of two versions shows. Some have none. */
export function secretsOf(kind: keyof typeof secretFields, text: unknown): Record<string, string> {
  const hasNone = /5(\.|$)/.test(String(text));
  return Object.fromEntries(secretFields[kind].map((field) => [field, hasNone ? '' : `${field} of ${text}`]));
}

export function mixedLoginsIn({ hosts, credentials, networkProxies = [], settings }: SyncData): string[] {
  const { profiles = [] } = (settings?.zorvane ?? {}) as { profiles?: SyncRecord[] };
  const check = (kind: keyof typeof secretFields, records: SyncRecord[], field: string) =>
    records.flatMap((record) =>
      Object.entries(secretsOf(kind, record[field]))
        .filter(([name, secret]) => (record[name] ?? '') !== secret)
        .map(([name]) => `${kind}/${record.id} is ${record[field]} with ${record[name] || `no ${name}`}`),
    );
  return [
    ...hosts.flatMap(({ id, address, port }) =>
      port === portOf(address) ? [] : [`hosts/${id} is ${address} with port ${port}`],
    ),
    ...check('hosts', hosts, 'address'),
    ...check('credentials', credentials, 'username'),
    // Those made again from the copy in a host are named after it.
    ...check(
      'networkProxies',
      networkProxies.filter(({ id, name }) => !id.startsWith('proxy-') && !String(name).endsWith(' 代理')),
      'address',
    ),
    ...check('settings', profiles, 'name'),
  ];
}

/** An address without its port would be another server's. */
export const portOf = (address: unknown): number => Number(/\d+/.exec(String(address)));

async function write(handle: DatabaseHandle, kind: Kind, changed: Stored): Promise<void> {
  const record = kind === 'hosts' ? { ...changed, port: portOf(changed.address) } : changed;
  const names = ['id', 'payload', ...columns[kind]];
  const values = [record.id, JSON.stringify(record), ...columns[kind].map((name) => record[name] as string)];
  await handle.run(
    `INSERT INTO ${tables[kind]} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})
     ON CONFLICT DO UPDATE SET ${names.map((name) => `${name} = excluded.${name}`).join(', ')}`,
    values,
  );
  const now = Date.now();
  if (kind === 'hosts') {
    await writeSecrets(handle, hostSecrets, record.id, secretsOf(kind, record.address), now);
  }
  if (kind === 'credentials') {
    await writeSecrets(handle, credentialSecrets, record.id, secretsOf(kind, record.username), now);
  }
  if (kind === 'networkProxies') {
    const { password = '' } = secretsOf(kind, record.address);
    await handle.secrets.write(`network_proxies/${record.id}/password`, password);
  }
}
