import type { Host, HostAuthMode, HostInput } from '../core/hosts/host.ts';

/** What the form holds while the user types: texts, so that half a number survives. */
export interface HostFormDraft {
  name: string;
  address: string;
  port: string;
  username: string;
  authMode: HostAuthMode;
  /** Null until the user types one. Then saving leaves the stored password alone, whether or not it could be read. */
  password: string | null;
  credentialId: string;
}

export const hostFormDraft = (host: Host | null): HostFormDraft => ({
  name: host?.name ?? '',
  address: host?.address ?? '',
  port: String(host?.port ?? 22),
  username: host?.username ?? '',
  authMode: host?.authMode ?? 'manual',
  password: null,
  credentialId: host?.credentialId ?? '',
});

/** The name follows the address until it gets one of its own. */
export function withAddress(draft: HostFormDraft, address: string): HostFormDraft {
  const hasOwnName = draft.name.trim() !== '' && draft.name !== draft.address;
  return { ...draft, address, name: hasOwnName ? draft.name : address };
}

export function isPort(text: string): boolean {
  const port = Number(text);
  return Number.isInteger(port) && port >= 1 && port <= 65535;
}

export function canSaveHost(draft: HostFormDraft, credentials: readonly { id: string }[]): boolean {
  const { name, address, port, authMode, credentialId } = draft;
  const hasLogin = authMode !== 'credential' || credentials.some(({ id }) => id === credentialId);
  return name.trim() !== '' && address.trim() !== '' && isPort(port) && hasLogin;
}

/** Everything that the form doesn't show stays as it is stored. */
export function hostInput(draft: HostFormDraft, host: Host | null): HostInput {
  const { name, address, port, username, authMode, password, credentialId } = draft;
  return {
    id: host?.id,
    name: name.trim(),
    address: address.trim(),
    port: Number(port),
    username: username.trim(),
    groupId: host?.groupId ?? '',
    authMode,
    password: authMode === 'manual' ? (password ?? undefined) : undefined,
    credentialId: authMode === 'credential' ? credentialId : undefined,
  };
}
