import { expect, test } from 'vitest';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import { parsePort, type RuleDraft, ruleDraft, ruleInput, withMode } from './rule-draft.ts';

const complete: RuleDraft = { ...ruleDraft(), name: 'Web', hostId: 'h', targetHost: 'web' };

test.each<[string, Partial<RuleDraft>, boolean]>([
  ['complete', {}, true],
  ['without a name', { name: ' ' }, false],
  ['without a host', { hostId: '' }, false],
  ['without a target', { targetHost: ' ' }, false],
  ['that needs no target', { ...withMode(complete, 'remote'), targetHost: '' }, true],
  ['with a port that does not exist', { listenPort: '65536' }, false],
  ['with no port to connect to', { targetPort: '0' }, false],
  [
    'for a proxy, whose target counts for nothing',
    { ...withMode(complete, 'dynamic'), targetPort: 'x' },
    true,
  ],
])('a rule %s', (_, changes, canBeSaved) => {
  expect(ruleInput({ ...complete, ...changes }) !== null).toBe(canBeSaved);
});

test.each([
  [' 8080 ', 8080],
  ['08080', 8080],
  ['0', 0],
  ['', null],
  ['-1', null],
  ['80a', null],
  ['1.5', null],
])('the port %j is %j', (text, port) => expect(parsePort(text, 0)).toBe(port));

test('a saved rule is shown with what its empty fields stand for', () => {
  const rule = { type: 'remote', localPort: 8022, remoteHost: '', remotePort: 0 } as PortForwardRule;
  expect(ruleDraft(rule)).toMatchObject({
    listenHost: '0.0.0.0',
    listenPort: '8022',
    targetHost: '127.0.0.1',
    targetPort: '80',
  });
});
