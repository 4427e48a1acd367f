import type { Host, HostAuthMode, HostConnectMode } from '#core/hosts/host.ts';
import { createVelmoraId } from '#core/velmora-id.ts';

/** What the form holds while the user types: texts, so that half a number survives. */
export interface HostFormDraft extends HostConnectionDraft, ChosenSettings {
  /** Known before the first save, so that a second try never makes a second host. */
  id: string;
  name: string;
  customId: string;
  /** Null until there is one: the detected system gives it. Empty: the name's letter was chosen. */
  logo: string | null;
  remark: string;
  protocol: Host['protocol'];
  address: string;
  port: string;
  serialPort: string;
  serialBaudRate: number;
  username: string;
  groupId: string;
  authMode: HostAuthMode;
  /** Null until the user types one. Then saving leaves the stored password alone, whether or not it could be read. */
  password: string | null;
  credentialId: string;
  otpEnabled: boolean;
  /** As `password`. */
  otpSecret: string | null;
  otpPrompt: string;
  sshKeepAlive: boolean;
  /** Seconds. */
  connectTimeout: string;
  startupCommand: string;
  restrictedShell: boolean;
  /** One line each: the name, "=", the value. */
  environmentText: string;
  sftpDefaultDirectory: string;
}

/** How the host is reached. */
export interface HostConnectionDraft {
  connectMode: HostConnectMode;
  /** Empty: none chosen. */
  proxyId: string;
  /** The first hop first. */
  jumpHostIds: readonly string[];
}

/** Each one of a few fixed values. Another client's value stays until the user chooses one. */
export interface ChosenSettings {
  serialDataBits: string;
  serialParity: string;
  serialStopBits: string;
  backspaceMode: string;
  encoding: string;
  aiCommandPolicy: string;
  sftpShowHiddenFilesMode: string;
}

export const hostFormDraft = (host: Partial<Host> = {}): HostFormDraft => ({
  id: host.id ?? createVelmoraId(),
  name: host.name ?? '',
  customId: host.customId ?? '',
  logo: host.logo ?? null,
  remark: host.remark ?? '',
  protocol: host.protocol ?? 'ssh',
  address: host.address ?? '',
  port: String(host.port ?? 22),
  serialPort: host.serialPort ?? '',
  serialBaudRate: host.serialBaudRate ?? 115_200,
  serialDataBits: String(host.serialDataBits ?? 8),
  serialParity: host.serialParity ?? 'none',
  serialStopBits: host.serialStopBits ?? '1',
  username: host.username ?? '',
  groupId: host.groupId ?? '',
  authMode: host.authMode ?? 'manual',
  password: null,
  credentialId: host.credentialId ?? '',
  otpEnabled: host.otpEnabled ?? false,
  otpSecret: null,
  otpPrompt: host.otpPrompt ?? '',
  backspaceMode: host.backspaceMode ?? 'default',
  encoding: host.encoding ?? 'utf-8',
  sshKeepAlive: !host.restrictedShell && (host.sshKeepAlive ?? true),
  aiCommandPolicy: host.aiCommandPolicy ?? 'default',
  connectTimeout: String(Math.ceil(host.connectTimeout || 15)),
  startupCommand: host.startupCommand ?? '',
  restrictedShell: host.restrictedShell ?? false,
  connectMode: host.connectMode ?? 'direct',
  proxyId: host.proxyId ?? '',
  jumpHostIds: host.jumpHostIds ?? [],
  environmentText: environmentText(host.environment),
  sftpDefaultDirectory: host.sftpDefaultDirectory ?? '',
  sftpShowHiddenFilesMode: host.sftpShowHiddenFilesMode ?? 'default',
});

export const environmentText = (environment: Host['environment'] = {}): string =>
  Object.entries(environment)
    .map(([name, value]) => `${name}=${value}`)
    .join('\n');

/** Whether the host uses anything that the form keeps folded away. */
export const hasAdvancedSettings = (draft: HostFormDraft): boolean =>
  draft.restrictedShell ||
  draft.otpEnabled ||
  draft.backspaceMode !== 'default' ||
  draft.encoding !== 'utf-8' ||
  draft.aiCommandPolicy !== 'default' ||
  draft.sftpShowHiddenFilesMode !== 'default' ||
  [draft.customId, draft.startupCommand, draft.environmentText, draft.sftpDefaultDirectory].some(Boolean);

/** The name follows the address, or the serial port, until it gets one of its own. */
export function withAddress(
  draft: HostFormDraft,
  field: 'address' | 'serialPort',
  address: string,
): HostFormDraft {
  const hasOwnName = draft.name.trim() !== '' && draft.name !== draft[field];
  return { ...draft, [field]: address, name: hasOwnName ? draft.name : address };
}

export function withProtocol(draft: HostFormDraft, protocol: Host['protocol']): HostFormDraft {
  if (protocol === 'serial') return { ...draft, protocol, connectMode: 'direct' };
  return {
    ...draft,
    protocol,
    port: protocol === 'telnet' ? '23' : '22',
    sshKeepAlive: protocol === 'ssh' ? !draft.restrictedShell : draft.sshKeepAlive,
  };
}

/** A network device would take the question whether it is still there for a command. */
export const withRestrictedShell = (draft: HostFormDraft, restrictedShell: boolean): HostFormDraft => ({
  ...draft,
  restrictedShell,
  sshKeepAlive: !restrictedShell && draft.sshKeepAlive,
});
