import type { HostInput } from './host.ts';
import { hostDefaults, type StoredHost } from './host-records.ts';

const newHost = { ...hostDefaults, aiCommandExecution: 'default', sftpCwdTrackingMode: 'default' };

/** Secrets are stored apart, and proxies are records of their own. */
const neverInRecord = [
  'password',
  'otpSecret',
  'startupCommand',
  'environment',
  'groupName',
  'proxyType',
  'proxyAddress',
  'proxyPort',
  'proxyUsername',
  'proxyPassword',
];

/** Lays an input over the stored record, whose unknown fields stay. */
export function mergeHost(
  stored: StoredHost | null,
  input: HostInput,
  settled: Pick<StoredHost, 'id' | 'customId' | 'credentialId' | 'groupId'>,
): StoredHost {
  const now = Date.now();
  const merged = { ...newHost, ...stored, ...trimmed(input), ...settled };
  const record: StoredHost = {
    ...merged,
    name: merged.name || merged.address || merged.serialPort || '',
    // A serial host has none.
    address: merged.address ?? '',
    username: input.username?.trim() || undefined,
    // Empty rather than missing: the user wants none, so the detected system's doesn't come.
    logo: (input.logo ?? stored?.logo)?.trim(),
    // A network device would take the question whether it is still there for a command.
    sshKeepAlive: !merged.restrictedShell && merged.sshKeepAlive,
    aiCommandPolicy: merged.aiCommandPolicy === 'default' ? undefined : merged.aiCommandPolicy,
    proxyId: merged.connectMode === 'proxy' ? merged.proxyId : undefined,
    jumpHostIds: merged.connectMode === 'jump' ? merged.jumpHostIds : undefined,
    orderIndex: stored?.orderIndex ?? 0,
    detectedOS: stored?.detectedOS,
    detectedAt: stored?.detectedAt,
    createdAt: stored?.createdAt ?? now,
    updatedAt: now,
  };
  return Object.fromEntries(
    Object.entries(record).filter(([name, value]) => value !== undefined && !neverInRecord.includes(name)),
  ) as unknown as StoredHost;
}

/** Only what was given; an empty text becomes a field to remove. */
const trimmed = (input: HostInput) =>
  Object.fromEntries(
    Object.entries(input)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, typeof value === 'string' ? value.trim() || undefined : value]),
  ) as Omit<StoredHost, 'createdAt' | 'updatedAt'>;
