import type { AISettings } from '#ai/settings/ai-settings.ts';
import type { SyncConflictField, secretFields } from '#contract/ssh/sync-conflict-fields.ts';
import type { SyncConflictItem, SyncKind } from '#contract/ssh/sync-data.ts';
import type { Host } from '#core/hosts/host.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { isSecretField } from '#core/secret-fields.ts';
import type { SharedTerminalPreference } from '#session/terminal-preferences/terminal-preferences.ts';

type SharedTerminalSetting = `terminal.${Exclude<SharedTerminalPreference, 'keywordHighlight'>}`;

/** A new setting of the assistant belongs here or among the texts. */
type SharedAISetting = `ai.${Exclude<keyof AISettings, UncomparedAISetting>}`;
type UncomparedAISetting =
  | 'builtin'
  | 'disclaimerAccepted'
  | 'approvalReviewProfileId'
  | 'commandExecution'
  | 'includeCommandSnippets'
  | 'includeWebFetch';

/** Fields of hosts without a text in a conflict. A new one belongs here or among the texts. */
type UncomparedField =
  | 'id'
  | 'logo'
  | 'orderIndex'
  | 'serialDataBits'
  | 'serialParity'
  | 'serialStopBits'
  | 'aiCommandExecution'
  | 'sftpCwdTrackingMode'
  | 'detectedOS'
  | 'detectedAt'
  | 'createdAt'
  | 'updatedAt';

/** In the order in which they show. */
export const fieldTexts: Record<SyncConflictField, TextKey> = {
  name: 'sync:settings.merge.fields.name',
  usedBy: 'sync:settings.merge.fields.usedBy',
  customId: 'sync:settings.merge.fields.customId',
  address: 'sync:settings.merge.fields.address',
  port: 'sync:settings.merge.fields.port',
  username: 'sync:settings.merge.fields.username',
  protocol: 'sync:settings.merge.fields.protocol',
  path: 'sync:settings.merge.fields.path',
  label: 'sync:settings.merge.fields.label',
  type: 'sync:settings.merge.fields.type',
  remark: 'sync:settings.merge.fields.remark',
  content: 'ai:tools.command',
  groupId: 'hosts:form.group',
  parentId: 'hosts:groupManagement.parent',
  authMode: 'hosts:form.auth',
  credentialId: 'hosts:form.credentialField',
  connectMode: 'hosts:form.connection',
  proxyId: 'sync:settings.merge.kinds.networkProxies',
  jumpHostIds: 'hosts:form.jumpHost',
  environment: 'hosts:form.environment',
  startupCommand: 'hosts:form.startupCommand',
  sftpDefaultDirectory: 'hosts:form.sftpDefaultDirectory',
  sftpShowHiddenFilesMode: 'hosts:form.sftpShowHiddenFiles',
  aiCommandPolicy: 'hosts:form.aiPolicy',
  encoding: 'hosts:form.encoding',
  backspaceMode: 'hosts:form.backspace',
  connectTimeout: 'hosts:form.timeout',
  sshKeepAlive: 'hosts:form.sshKeepAlive',
  restrictedShell: 'hosts:form.restrictedShell',
  otpEnabled: 'hosts:form.otpEnabled',
  otpPrompt: 'hosts:form.otpPrompt',
  serialPort: 'hosts:form.serialPort',
  serialBaudRate: 'hosts:form.serialBaudRate',
  hostId: 'tools:portForwarding.host',
  listenHost: 'tools:portForwarding.listenHost',
  localPort: 'tools:portForwarding.listenPort',
  remoteHost: 'tools:portForwarding.targetHost',
  remotePort: 'tools:portForwarding.targetPort',
  proxyProtocol: 'tools:portForwarding.protocol',
  'appearance.language': 'settings:appearance.language',
  'privacy.telemetryEnabled': 'settings:version.telemetry',
  'terminal.darkThemeId': 'settings:terminal.theme',
  'terminal.scrollback': 'settings:terminal.scrollback',
  'terminal.cursorStyle': 'settings:terminal.cursorStyle',
  'terminal.cursorBlink': 'settings:terminal.cursorBlink',
  'terminal.showLatency': 'settings:terminal.showLatency',
  'terminal.autoReconnect': 'settings:terminal.autoReconnect',
  'terminal.autoDetectOS': 'hosts:form.autoDetectOS',
  'terminal.maxSessionHistories': 'settings:terminal.recentConnections',
  'terminal.keywordHighlight.enabled': 'settings:rows.highlights',
  'terminal.keywordHighlight.rules': 'settings:rows.highlights',
  'ai.enabled': 'settings:rows.ai',
  'ai.displayLevel': 'ai:settings.displayLevel',
  'ai.maxIterations': 'ai:settings.maxIterations',
  'ai.confirmMode': 'ai:settings.commandConfirmation',
  'ai.approvalReviewModel': 'ai:settings.approvalReviewModel',
  'ai.approvalReviewTimeoutSecs': 'ai:settings.approvalReviewTimeout',
  'ai.recentOutputLines': 'ai:settings.recentOutputLines',
  'ai.commandTimeoutSecs': 'ai:settings.commandTimeout',
  'ai.includeHostRemark': 'ai:settings.includeHostRemark',
  'ai.customSystemPrompt': 'ai:settings.systemPrompt',
  'ai.builtin.activeProfileId': 'sync:settings.merge.fields.activeProfile',
  'ai.builtin.profiles': 'ai:settings.profiles',
  'zorvane.profiles': 'settings:rows.zorvane',
} satisfies Record<
  SyncConflictField | SharedTerminalSetting | SharedAISetting | Exclude<keyof Host, UncomparedField>,
  TextKey
>;

const policies: Record<string, TextKey> = {
  always: 'hosts:form.modes.always',
  balanced: 'hosts:form.modes.balanced',
  auto_review: 'hosts:form.modes.autoReview',
  auto: 'hosts:form.modes.auto',
  default: 'hosts:form.modes.followGlobal',
};

/** Of a list shows only what the other side has otherwise: here that is gone. */
const listText: Record<string, TextKey> = { '': 'sync:settings.merge.deleted' };

/** Values that have names of their own. */
const valueTexts: Partial<Record<SyncConflictField, Record<string, TextKey>>> = {
  authMode: {
    manual: 'hosts:form.manual',
    credential: 'hosts:form.credential',
    passwordless: 'hosts:form.passwordless',
  },
  connectMode: {
    direct: 'hosts:form.modes.direct',
    proxy: 'hosts:form.modes.proxy',
    jump: 'hosts:form.modes.jump',
  },
  sftpShowHiddenFilesMode: {
    default: 'hosts:form.modes.followGlobal',
    enabled: 'hosts:form.modes.showHiddenFiles',
    disabled: 'hosts:form.modes.hideHiddenFiles',
  },
  aiCommandPolicy: policies,
  'ai.confirmMode': policies,
  'ai.displayLevel': {
    compact: 'ai:settings.displayLevels.compact',
    standard: 'ai:settings.displayLevels.standard',
    detailed: 'ai:settings.displayLevels.detailed',
  },
  'terminal.cursorStyle': {
    block: 'settings:terminal.cursor.block',
    underline: 'settings:terminal.cursor.underline',
    bar: 'settings:terminal.cursor.bar',
  },
  'ai.builtin.profiles': listText,
  'zorvane.profiles': listText,
  'terminal.keywordHighlight.rules': listText,
  'appearance.language': {
    system: 'settings:appearance.languages.system',
    'zh-CN': 'settings:appearance.languages.zhCN',
    'en-US': 'settings:appearance.languages.enUS',
  },
};

export const secretTexts: Record<(typeof secretFields)[number], TextKey> = {
  password: 'hosts:form.password',
  privateKey: 'credentials:types.privateKey',
  passphrase: 'credentials:fields.passphrase',
  otpSecret: 'hosts:form.otpSecret',
  proxyPassword: 'hosts:form.proxyPassword',
  apiKey: 'ai:profile.apiKey',
  apiToken: 'sync:settings.merge.fields.apiToken',
  basicAuthPassword: 'hosts:form.password',
  mtlsP12Data: 'sync:settings.merge.fields.mtlsP12Data',
  mtlsP12Password: 'sync:zorvane.access.mtlsP12Password',
  upstreamProxyPassword: 'hosts:form.proxyPassword',
};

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

/** Fields and parts of the settings whose values can't be shown. */
const otherFields: Record<string, TextKey> = {
  ...secretTexts,
  ai: 'settings:rows.ai',
  appearance: 'settings:rows.appearance',
  logo: 'sync:settings.merge.kinds.assetLogos',
  sftp: 'hosts:form.sftpDefaultDirectory',
  terminal: 'settings:rows.terminal',
  zorvane: 'settings:rows.zorvane',
};

/** Two hosts have been given the same one. Only that is to be decided. */
export const isAboutCustomId = ({ key }: SyncConflictItem): boolean => key.startsWith('hosts/customId/');

export function conflictTitle(conflict: SyncConflictItem): string {
  const { kind, name, localDetails } = conflict;
  if (isAboutCustomId(conflict)) return `${i18n.t(fieldTexts.customId)} · ${localDetails.customId}`;
  // Later versions may sync more kinds.
  const label = i18n.t(kinds[kind] ?? kinds.settings);
  return kind in kinds && kind !== 'settings' ? `${label} · ${name}` : label;
}

/** Whether a password or key differs; its value is shown nowhere. */
export const hasSecretDifference = ({ fields }: SyncConflictItem): boolean => fields.some(isSecretField);

/** Names of what differs but isn't shown. */
export function otherDifferences({ fields, localDetails, remoteDetails }: SyncConflictItem): string[] {
  const shown = { ...localDetails, ...remoteDetails };
  const others = fields.filter((field) => !(field in shown));
  const keys = others.map((field) => otherFields[field.split('.')[0] ?? ''] ?? 'hosts:form.advanced');
  return [...new Set(keys)].map((key) => i18n.t(key));
}

export interface ShownValue {
  field: string;
  text: string;
  differs: boolean;
}

/** What a side holds, beside the same fields of the other one. */
export function shownValues(
  { localDetails, remoteDetails }: SyncConflictItem,
  side: 'local' | 'remote',
): ShownValue[] {
  const fields = Object.keys(fieldTexts) as SyncConflictField[];
  const details = side === 'local' ? localDetails : remoteDetails;
  return fields
    .filter((field) => (localDetails[field] ?? remoteDetails[field]) !== undefined)
    .map((field) => ({
      field,
      text: `${i18n.t(fieldTexts[field])}: ${valueText(field, details[field])}`,
      differs: localDetails[field] !== remoteDetails[field],
    }));
}

export function valueText(
  field: SyncConflictField,
  value: string | number | boolean | null | undefined,
): string {
  const key = valueTexts[field]?.[String(value ?? '')];
  if (key) return i18n.t(key);
  if (value == null || value === '') return i18n.t('sync:settings.none');
  if (typeof value === 'boolean') return i18n.t(`common:states.${value ? 'enabled' : 'disabled'}`);
  return String(value);
}
