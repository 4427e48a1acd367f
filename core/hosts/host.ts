import type { NamedRecord } from '#contract/ssh/connection.ts';
import type { NetworkProxy } from '#core/network-proxies/network-proxy-records.ts';

/** A saved target. Records from other clients may hold more fields: they are kept. */
export interface Host extends Optional<HostOptions> {
  id: string;
  name: string;
  address: string;
  port: number;
  protocol: 'ssh' | 'telnet' | 'serial';
  authMode: HostAuthMode;
  /** The seed is a secret of its own and stays when this is off. */
  otpEnabled: boolean;
  backspaceMode: 'default' | 'ctrl_h';
  encoding: 'utf-8' | 'gbk';
  sshKeepAlive: boolean;
  aiCommandPolicy: 'default' | 'always' | 'balanced' | 'auto_review' | 'auto';
  /** Empty: in no group. */
  groupId: string;
  /** Position in the group. */
  orderIndex: number;
  /** Seconds. */
  connectTimeout: number;
  connectMode: HostConnectMode;
  sftpShowHiddenFilesMode: 'default' | 'enabled' | 'disabled';
  /** A switch, router or firewall, which knows nothing but its own commands. */
  restrictedShell: boolean;
  createdAt: number;
  updatedAt: number;
}

export interface HostOptions {
  /** A short name of the user's choice, unique among all ids. */
  customId: string;
  /** Key of a built-in logo, a custom logo's file name, or image data. */
  logo: string;
  remark: string;
  serialPort: string;
  serialBaudRate: number;
  serialDataBits: number;
  serialParity: 'none' | 'odd' | 'even' | 'mark' | 'space';
  serialStopBits: '1' | '1.5' | '2';
  /** With `authMode` "credential" only. */
  credentialId: string;
  username: string;
  /** The server's question that asks for the one-time password. */
  otpPrompt: string;
  startupCommand: string;
  /** With `connectMode` "proxy" only. */
  proxyId: string;
  /** With `connectMode` "jump" only; the first hop first. */
  jumpHostIds: string[];
  environment: Record<string, string>;
  sftpDefaultDirectory: string;
  /** Kept for other clients, as is the next one. */
  aiCommandExecution: string;
  sftpCwdTrackingMode: string;
  detectedOS: string;
  detectedAt: number;
}

/** "manual" keeps the password with the host, "passwordless" keeps none, "credential" uses a saved one. */
export type HostAuthMode = 'manual' | 'passwordless' | 'credential';

export type HostConnectMode = 'direct' | 'proxy' | 'jump';

/** Fields that are not given keep what is stored; an empty text removes it. Only `username` goes when it isn't given. */
export interface HostInput
  extends Pick<Host, 'name' | 'address' | 'port' | 'authMode'>,
    Optional<Omit<Host, 'name' | 'address' | 'port' | 'authMode' | StoreOnly>> {
  password?: string | undefined;
  otpSecret?: string | undefined;
  /** Without a `groupId`: a group at the top level, made when it is missing. */
  groupName?: string | undefined;
}

type StoreOnly = 'orderIndex' | 'detectedOS' | 'detectedAt' | 'createdAt' | 'updatedAt';

/** The host's own secrets. */
export interface HostSecrets {
  password?: string | undefined;
  otpSecret?: string | undefined;
  /** Only between the arrival of synced hosts and the migration of their proxies. */
  proxyPassword?: string | undefined;
}

/** With whom and what a host is to be reached. */
export interface HostAuthentication {
  username: string;
  authType: 'password' | 'privateKey';
  password?: string | undefined;
  /** Missing with a saved credential; true: the host wants no password. */
  passwordAuth?: boolean;
  privateKey?: string | undefined;
  passphrase?: string | undefined;
  /** Where password or key are saved, unless they belong to the host. */
  credential?: NamedRecord;
  networkProxy: NetworkProxy | null;
  otpSecret?: string | undefined;
}

export type Optional<Fields> = { [Name in keyof Fields]?: Fields[Name] | undefined };
