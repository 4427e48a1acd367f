import { isPlainRecord } from '#contract/plain-record.ts';
import type { SyncConflictField } from '#contract/ssh/sync-conflict-fields.ts';
import type { CredentialInput } from '#core/credentials/credential-store.host.ts';
import type { HostInput } from '#core/hosts/host.ts';
import type { Difference } from '#core/local-data/edit-conflict.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import type { NetworkProxyInput } from '#core/network-proxies/network-proxy-store.host.ts';
import type { PortForwardInput } from '#core/port-forwards/port-forward-store.host.ts';
import type { SnippetInput } from '#core/snippets/snippet-store.host.ts';
import type { ZorvaneProfile } from '#session/bastion/zorvane-profile.ts';
import { fieldTexts, secretTexts, valueText } from '#sync/screens/configured/conflict-texts.ts';

type EditedField =
  | keyof HostInput
  | keyof CredentialInput
  | keyof NetworkProxyInput
  | keyof SnippetInput
  | keyof PortForwardInput
  | keyof ZorvaneProfile;

/** No form changes them. */
type UneditedField =
  | 'id'
  | 'groupName'
  | 'aiCommandExecution'
  | 'sftpCwdTrackingMode'
  | 'hostIds'
  | 'hostGroupIds'
  | 'manualExecute'
  | 'autoStart'
  | 'apiToken'
  | 'apiTokenId'
  | 'accountUsername'
  | 'accountEmail'
  | 'managedKeyName'
  | 'managedKeyFingerprint'
  | 'isLocked';

/** What forms have beside the fields of `fieldTexts`. */
const otherTexts = {
  ...secretTexts,
  logo: 'hosts:form.logoPicker.title',
  serialDataBits: 'hosts:form.serialDataBits',
  serialParity: 'hosts:form.serialParity',
  serialStopBits: 'hosts:form.serialStopBits',
  authType: 'sync:settings.merge.fields.type',
  assetName: 'tools:portForwarding.host',
  assetDescription: 'tools:portForwarding.host',
  baseUrl: 'sync:settings.merge.fields.address',
  sshHost: 'sync:zorvane.fields.sshHost',
  sshPort: 'sync:zorvane.fields.sshPort',
  sshProxyEnabled: 'sync:zorvane.fields.connectionMode',
  rdpPort: 'sync:zorvane.fields.rdpPort',
  rdpHost: 'sync:zorvane.fields.rdpHost',
  basicAuthEnabled: 'sync:zorvane.access.basicAuth',
  basicAuthUsername: 'sync:zorvane.access.basicAuthUsername',
  insecureSkipVerify: 'sync:zorvane.insecureSkipVerify',
  mtlsEnabled: 'sync:zorvane.access.mtls',
  mtlsP12Name: 'sync:zorvane.access.mtls',
  upstreamProxyEnabled: 'sync:zorvane.access.upstreamProxy',
  upstreamProxyType: 'sync:zorvane.access.proxyType',
  upstreamProxyAddress: 'sync:zorvane.access.upstreamProxyAddress',
  upstreamProxyPort: 'sync:zorvane.access.proxyPort',
  upstreamProxyUsername: 'sync:zorvane.access.upstreamProxyUsername',
  customHeaders: 'sync:zorvane.access.customHeaders',
} satisfies Record<Exclude<EditedField, UneditedField | SyncConflictField>, TextKey>;

/** Of the assistant's providers, whose later versions may have more. */
const providerTexts: Record<string, TextKey> = {
  apiKey: 'ai:profile.apiKey',
  apiType: 'ai:profile.apiType',
  model: 'ai:profile.model',
  models: 'ai:profile.configuredModels',
  customRequestBody: 'ai:profile.requestParameters',
  contextWindow: 'ai:profile.contextWindow',
  maxOutputTokens: 'ai:profile.maxOutputTokens',
  maxRetries: 'ai:profile.maxRetries',
  httpProxy: 'ai:profile.httpProxy',
};

const texts = new Map<string, TextKey>(Object.entries({ ...providerTexts, ...otherTexts, ...fieldTexts }));

/** What the form calls the field. */
export function differenceLabel({ path }: Difference): string {
  const depth = path.findIndex((name) => texts.has(name));
  const key = texts.get(path[depth] ?? '');
  return [key ? i18n.t(key) : i18n.t('hosts:form.advanced'), ...path.slice(depth + 1)].join(' · ');
}

/** `names` has those of other records, by id. */
export function differingText(
  { path }: Difference,
  value: unknown,
  names: Readonly<Record<string, string>>,
): string {
  if (Array.isArray(value)) return value.map((each) => differingText({ path }, each, names)).join('\n');
  if (isPlainRecord(value)) return JSON.stringify(value, null, 2);
  const known = typeof value === 'string' ? (names[value] ?? value) : value;
  return valueText(path[0] as SyncConflictField, known as string | number | boolean | undefined);
}
