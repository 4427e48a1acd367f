import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { PortForwardProxy, PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { type PayloadRow, parsePayload, parsePayloads } from '#core/database/payload.ts';
import { writeRecord } from '#core/database/write-record.ts';

/** A forward that the user has set up. Fields that newer clients have added are kept. */
export interface PortForwardRule {
  id: string;
  name: string;
  type: PortForwardRuntime['mode'];
  /** What the target speaks. Missing for "dynamic", whose clients choose their targets. */
  protocol?: PortForwardProtocol;
  /** For "dynamic" only; missing means "socks5". */
  proxyProtocol?: PortForwardProxy;
  /** A saved host, or the text that names a bastion's asset. */
  hostId: string;
  /** Name and address of the asset, as they were when it was chosen. */
  assetName?: string;
  assetDescription?: string;
  /** Kept for other clients. */
  autoStart: boolean;
  listenHost?: string;
  /** Where to listen, whatever the type; 0 takes any free port. */
  localPort: number;
  /** Empty for "dynamic". */
  remoteHost: string;
  /** 0 for "dynamic". */
  remotePort: number;
  createdAt: number;
  updatedAt: number;
}

export type PortForwardProtocol = 'tcp' | 'http' | 'https';

/** The last saved first. */
export async function listPortForwardsInternal(handle: DatabaseHandle): Promise<PortForwardRule[]> {
  const sql = 'SELECT payload FROM port_forwards ORDER BY updatedAt DESC';
  return parsePayloads<PortForwardRule>(await handle.all<PayloadRow>(sql)).map(completeRule);
}

export async function getPortForwardInternal(
  handle: DatabaseHandle,
  id: string,
): Promise<PortForwardRule | null> {
  const row = await handle.first<PayloadRow>('SELECT payload FROM port_forwards WHERE id = ?', [id]);
  const rule = parsePayload<PortForwardRule>(row);
  return rule && completeRule(rule);
}

export const writePortForward = (handle: DatabaseHandle, rule: PortForwardRule): Promise<void> =>
  writeRecord(handle, 'port_forwards', rule, { updatedAt: rule.updatedAt });

const emptyTarget: Partial<PortForwardRule> = { localPort: 0, remoteHost: '', remotePort: 0 };

/** Older records may lack the protocol, or have one that means nothing, and other clients leave out what is empty. */
function completeRule(rule: PortForwardRule): PortForwardRule {
  const { protocol, ...others } = { ...emptyTarget, ...rule };
  return rule.type === 'dynamic' ? others : { ...others, protocol: protocol || 'tcp' };
}
