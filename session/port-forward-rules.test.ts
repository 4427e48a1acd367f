/*
 * Checks the address and the link that a user gets for a forward, from a table of rules with or
 * without a running forward. `started` derives the running one from the rule's own configuration,
 * so a row names just what differs.
 */
import { expect, test } from 'vitest';
import type { PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { portForwardAccessTarget, portForwardConfigFromRule } from './port-forward-rules.ts';

const rule = (changes: Partial<PortForwardRule>): PortForwardRule => ({
  id: 'r',
  name: '',
  autoStart: false,
  createdAt: 0,
  updatedAt: 0,
  hostId: 'h',
  type: 'local',
  localPort: 80,
  remoteHost: '',
  remotePort: 8080,
  ...changes,
});

/** What the engine would run for this configuration. */
function started(from: PortForwardRule, changes: object = {}): PortForwardRuntime {
  // Port forwards without a listening host get the loopback address here.
  const { listenHost = '127.0.0.1', ...config } = portForwardConfigFromRule(from);
  const targetHost = from.type === 'remote' ? '127.0.0.1' : '';
  return { targetHost, ...config, listenHost, ...changes } as PortForwardRuntime;
}

test.each<[Partial<PortForwardRule>, object | null, string | null, string | null]>([
  [{ protocol: 'http', listenHost: '0.0.0.0' }, null, '127.0.0.1:80', 'http://127.0.0.1:80'],
  [{ protocol: 'tcp', listenHost: '0.0.0.0' }, null, '0.0.0.0:80', null],
  [{ protocol: 'https', listenHost: '::' }, null, '[::1]:80', 'https://[::1]:80'],
  [{ protocol: 'http', listenHost: '[::1]' }, null, '[::1]:80', 'http://[::1]:80'],
  [{ listenHost: 'localhost' }, null, '127.0.0.1:80', null],
  [{ type: 'remote', protocol: 'http' }, null, '127.0.0.1:8080', 'http://127.0.0.1:8080'],
  [{ localPort: 0 }, null, null, null],
  [{ localPort: 0 }, { listenPort: 995 }, '127.0.0.1:995', null],
])('a forward of %o is reached at its address', (changes, runtime, address, url) => {
  const asked = rule(changes);
  const access = portForwardAccessTarget(asked, runtime && started(asked, runtime));
  expect(access).toEqual(address && { address, url });
});
