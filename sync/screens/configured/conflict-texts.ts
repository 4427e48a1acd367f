import type { SyncConflictDetails, SyncConflictItem, SyncKind } from '#contract/ssh/sync-data.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';

/** What tells one version from the other, in the order in which it is shown. */
export const shownFields = [
  'name',
  'customId',
  'address',
  'port',
  'username',
  'protocol',
  'path',
  'label',
  'type',
] as const satisfies (keyof SyncConflictDetails)[];

const secretFields = ['password', 'privateKey', 'passphrase', 'otpSecret', 'proxyPassword'];

const kinds: Record<SyncKind, TextKey> = {
  hosts: 'sync:settings.merge.kinds.hosts',
  credentials: 'sync:settings.merge.kinds.credentials',
  networkProxies: 'sync:settings.merge.kinds.networkProxies',
  hostGroups: 'sync:settings.merge.kinds.hostGroups',
  snippets: 'sync:settings.merge.kinds.snippets',
  snippetGroups: 'sync:settings.merge.kinds.snippetGroups',
  portForwards: 'sync:settings.merge.kinds.portForwards',
  terminalThemes: 'sync:settings.merge.kinds.terminalThemes',
  sftpFavoritePaths: 'sync:settings.merge.kinds.sftpFavoritePaths',
  assetLogos: 'sync:settings.merge.kinds.assetLogos',
  settings: 'sync:settings.merge.kinds.settings',
};

/** Fields and parts of the settings whose values don't fit beside each other. */
const otherFields: Record<string, TextKey> = {
  ai: 'settings:rows.ai',
  appearance: 'settings:rows.appearance',
  authMode: 'hosts:form.auth',
  connectMode: 'hosts:form.connection',
  content: 'ai:tools.command',
  credentialId: 'hosts:form.credentialField',
  encoding: 'hosts:form.encoding',
  environment: 'hosts:form.environment',
  groupId: 'hosts:form.group',
  hostId: 'tools:portForwarding.host',
  jumpHostIds: 'hosts:form.jumpHost',
  listenHost: 'tools:portForwarding.listenHost',
  localPort: 'tools:portForwarding.listenPort',
  logo: 'sync:settings.merge.kinds.assetLogos',
  otpEnabled: 'hosts:form.otpEnabled',
  proxyId: 'sync:settings.merge.kinds.networkProxies',
  remark: 'hosts:form.remark',
  remoteHost: 'tools:portForwarding.targetHost',
  remotePort: 'tools:portForwarding.targetPort',
  sftp: 'hosts:form.sftpDefaultDirectory',
  sftpDefaultDirectory: 'hosts:form.sftpDefaultDirectory',
  startupCommand: 'hosts:form.startupCommand',
  terminal: 'settings:rows.terminal',
  zorvane: 'settings:rows.zorvane',
};

export function conflictTitle({ kind, name }: SyncConflictItem): string {
  // Later versions may sync more kinds.
  const label = i18n.t(kinds[kind] ?? kinds.settings);
  return kind in kinds && kind !== 'settings' ? `${label} · ${name}` : label;
}

/** Whether a password or key differs; its value is shown nowhere. */
export const hasSecretDifference = ({ fields }: SyncConflictItem): boolean =>
  fields.some((field) => secretFields.includes(field));

/** Names of what differs but isn't shown. */
export function otherDifferences({ fields }: SyncConflictItem): string[] {
  const others = fields.filter(
    (field) => !secretFields.includes(field) && !(shownFields as readonly string[]).includes(field),
  );
  const keys = others.map((field) => otherFields[field.split('.')[0] ?? ''] ?? 'hosts:form.advanced');
  return [...new Set(keys)].map((key) => i18n.t(key));
}
