import type { PortForwardProxy } from '#contract/ssh/port-forwards.ts';
import type { PortForwardProtocol, PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import type { PortForwardInput } from '#core/port-forwards/port-forward-store.host.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { parseNumberDraft } from '#ui/controls/number-draft.ts';

/** What the form of a rule shows, ports as they are typed. */
export interface RuleDraft {
  /** Known before the first save, so that a second try never makes a second rule. */
  id: string;
  name: string;
  hostId: string;
  /** Both empty for a saved host. */
  assetName: string;
  assetDescription: string;
  mode: PortForwardRule['type'];
  protocol: PortForwardProtocol;
  proxyProtocol: PortForwardProxy;
  listenHost: string;
  listenPort: string;
  targetHost: string;
  targetPort: string;
}

const usualTargetPort = '80';

export function ruleDraft(rule?: PortForwardRule): RuleDraft {
  const mode = rule?.type ?? 'local';
  return {
    id: rule?.id ?? createVelmoraId(),
    name: rule?.name ?? '',
    hostId: rule?.hostId ?? '',
    assetName: rule?.assetName ?? '',
    assetDescription: rule?.assetDescription ?? '',
    mode,
    protocol: rule?.protocol || 'tcp',
    proxyProtocol: rule?.proxyProtocol ?? 'socks5',
    listenHost: rule?.listenHost || usualListenHost(mode),
    listenPort: String(rule?.localPort ?? 0),
    targetHost: rule?.remoteHost || (mode === 'remote' ? '127.0.0.1' : ''),
    targetPort: rule?.remotePort ? String(rule.remotePort) : usualTargetPort,
  };
}

const usualListenHost = (mode: RuleDraft['mode']): string => (mode === 'remote' ? '0.0.0.0' : '127.0.0.1');
const usualTargetHost = { local: 'localhost', remote: '127.0.0.1', dynamic: '' };

/** The addresses of one mode mean nothing in another. */
export const withMode = (draft: RuleDraft, mode: RuleDraft['mode']): RuleDraft => ({
  ...draft,
  mode,
  listenHost: usualListenHost(mode),
  targetHost: usualTargetHost[mode],
});

/** Null for a text that names no port from `lowest` on. */
export function parsePort(text: string, lowest: 0 | 1): number | null {
  const port = parseNumberDraft(text.trim(), { integer: true });
  return port !== null && port >= lowest && port <= 65_535 ? port : null;
}

/** Null while something is missing. */
export function ruleInput(draft: RuleDraft): PortForwardInput | null {
  const {
    id,
    name,
    hostId,
    assetName,
    assetDescription,
    mode,
    protocol,
    proxyProtocol,
    listenHost,
    targetHost,
  } = draft;
  const localPort = parsePort(draft.listenPort, 0);
  const remotePort = mode === 'dynamic' ? 0 : parsePort(draft.targetPort, 1);
  const hasTarget = mode !== 'local' || targetHost.trim() !== '';
  if (!name.trim() || !hostId || localPort === null || remotePort === null || !hasTarget) return null;
  return {
    id,
    name,
    type: mode,
    protocol,
    proxyProtocol,
    hostId,
    assetName,
    assetDescription,
    listenHost,
    localPort,
    remoteHost: targetHost,
    remotePort,
  };
}
