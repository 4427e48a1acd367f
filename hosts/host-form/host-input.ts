import type { Host, HostInput, HostSecrets } from '#core/hosts/host.ts';
import { isAddress } from '#core/is-address.ts';
import { isPort } from '#core/is-port.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { environmentText, type HostFormDraft } from './host-form-draft.ts';
import type { JumpHosts } from './use-jump-hosts.ts';

/** What a host may refer to. Missing while it still loads. */
export interface HostReferences {
  credentials: readonly { id: string }[] | null;
  proxies: readonly { id: string }[] | null;
  /** Hosts that lead to this one without a circle. */
  jumpHostIds: ReadonlySet<string> | null;
  hasStoredOtpSecret: boolean;
}

/** Looks only at what the form shows for the protocol: a hidden field could not be corrected. */
export function canSaveHost(draft: HostFormDraft, references: HostReferences): boolean {
  if (!draft.name.trim()) return false;
  if (draft.protocol === 'serial') return draft.serialPort.trim() !== '';
  if (!isAddress(draft.address) || !isPort(draft.port)) return false;
  if (draft.connectMode === 'proxy' && !holds(references.proxies, draft.proxyId)) return false;
  if (draft.connectMode === 'jump' && !isRoute(draft.jumpHostIds, references.jumpHostIds)) return false;
  if (draft.protocol === 'telnet') return true;
  if (!isTimeout(draft.connectTimeout)) return false;
  const otpSecret = draft.otpSecret?.trim() ?? references.hasStoredOtpSecret;
  if (draft.otpEnabled && !(otpSecret && draft.otpPrompt.trim())) return false;
  return draft.authMode !== 'credential' || holds(references.credentials, draft.credentialId);
}

/** Whole seconds. 0 would leave no time at all. */
export const isTimeout = (text: string): boolean => /^\s*0*[1-9]\d{0,5}\s*$/.test(text);

export const isRoute = (ids: readonly string[], allowed: ReadonlySet<string> | null): boolean =>
  ids.length > 0 && ids.every((id) => allowed?.has(id));

/** Why the host can't be reached over these. Null: it can, as far as is known. */
export function findRouteProblem(
  ids: readonly string[],
  { allowedIds, circularIds }: Pick<JumpHosts, 'allowedIds' | 'circularIds'>,
): TextKey | null {
  if (!allowedIds || isRoute(ids, allowedIds)) return null;
  if (ids.some((id) => circularIds.has(id))) return 'errors:ssh.jumpHostCycle';
  if (ids.length > 0) return 'errors:ssh.jumpHostMissing';
  return allowedIds.size > 0 ? 'hosts:form.validation.jumpRequired' : 'hosts:form.validation.noJumpHosts';
}

/** Not in the form. A new field of hosts belongs here or into `hostInput`. */
type UnshownField = 'groupName' | 'aiCommandExecution' | 'sftpCwdTrackingMode';

type Given<Field extends keyof HostInput> = { [Name in Field]: HostInput[Name] };
type SerialField = Extract<keyof HostInput, `serial${string}`>;

/** All that the form shows. `host` and `secrets` are what it was opened with; a secret that can't be read is missing. */
export function hostInput(
  draft: HostFormDraft,
  host: Host | null,
  secrets: HostSecrets,
): HostInput & Given<Exclude<keyof HostInput, UnshownField | SerialField>> {
  const { id, name, address, protocol, port, remark, customId, logo, groupId, backspaceMode } = draft;
  return {
    id,
    name: name.trim(),
    customId,
    logo: logo ?? undefined,
    remark,
    protocol,
    address: address.trim(),
    port: isPort(port) ? Number(port) : (host?.port ?? 22),
    groupId,
    backspaceMode: backspaceMode as Host['backspaceMode'],
    ...(protocol === 'serial' ? serialInput(draft) : connectionInput(draft)),
    ...(protocol === 'ssh' ? sshInput(draft, host, secrets) : withoutSSH),
  };
}

const serialInput = (draft: HostFormDraft): Given<SerialField | ConnectionField> => ({
  serialPort: draft.serialPort,
  serialBaudRate: draft.serialBaudRate,
  serialDataBits: Number(draft.serialDataBits),
  serialParity: draft.serialParity as Host['serialParity'],
  serialStopBits: draft.serialStopBits as Host['serialStopBits'],
  encoding: 'utf-8',
  connectMode: 'direct',
  proxyId: undefined,
  jumpHostIds: undefined,
});

type ConnectionField = 'encoding' | 'connectMode' | 'proxyId' | 'jumpHostIds';

const connectionInput = (draft: HostFormDraft): Given<ConnectionField> => ({
  encoding: draft.encoding as Host['encoding'],
  connectMode: draft.connectMode,
  proxyId: draft.connectMode === 'proxy' ? draft.proxyId : undefined,
  jumpHostIds: draft.connectMode === 'jump' ? [...draft.jumpHostIds] : undefined,
});

const sshInput = (draft: HostFormDraft, host: Host | null, secrets: HostSecrets) =>
  ({
    username: draft.username.trim(),
    authMode: draft.authMode,
    password: draft.authMode === 'manual' ? (draft.password ?? secrets.password) : undefined,
    credentialId: draft.authMode === 'credential' ? draft.credentialId : undefined,
    otpEnabled: draft.otpEnabled,
    otpSecret: draft.otpSecret ?? secrets.otpSecret,
    otpPrompt: draft.otpPrompt,
    sshKeepAlive: draft.sshKeepAlive,
    aiCommandPolicy: draft.aiCommandPolicy as Host['aiCommandPolicy'],
    connectTimeout: Number(draft.connectTimeout),
    startupCommand: draft.startupCommand,
    restrictedShell: draft.restrictedShell,
    // Written back unread, values with blanks or line feeds at their ends would lose them.
    environment:
      draft.environmentText === environmentText(host?.environment)
        ? host?.environment
        : parseEnvironment(draft.environmentText),
    sftpDefaultDirectory: draft.sftpDefaultDirectory,
    sftpShowHiddenFilesMode: draft.sftpShowHiddenFilesMode as Host['sftpShowHiddenFilesMode'],
  }) satisfies Partial<HostInput>;

const withoutSSH = {
  username: undefined,
  credentialId: undefined,
  connectTimeout: undefined,
  authMode: 'manual',
  password: '',
  otpEnabled: false,
  otpSecret: '',
  otpPrompt: '',
  sshKeepAlive: false,
  aiCommandPolicy: 'default',
  startupCommand: '',
  restrictedShell: false,
  environment: {},
  sftpDefaultDirectory: '',
  sftpShowHiddenFilesMode: 'default',
} as const satisfies Partial<HostInput>;

/** Lines that give no name are left out; of two with the same name the later one counts. */
function parseEnvironment(text: string): Record<string, string> {
  const lines = text.split(/\r?\n/).map((line) => /^([^=]+)=(.*)$/.exec(line));
  const entries = lines.flatMap((match): [string, string][] => {
    const name = match?.[1]?.trim();
    return name ? [[name, match?.[2]?.trim() ?? '']] : [];
  });
  return Object.fromEntries(entries);
}

const holds = (records: readonly { id: string }[] | null, id: string) =>
  records?.some((record) => record.id === id) ?? false;
