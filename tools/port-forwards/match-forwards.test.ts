/*
 * Runs matchForwards over a table of cases. Each row gives the rules, the running forwards, the
 * pairs that are expected and the forwards left over. Rules and forwards are made by two helpers
 * whose defaults fit each other, so a row spells out only what matters to it.
 */
import { expect, test } from 'vitest';
import type { PortForwardRule } from '#core/port-forwards/port-forward-records.ts';
import type { ManagedPortForward } from '#session/port-forwards.ts';
import { matchForwards } from './match-forwards.ts';

/**
 * Asks for just what forward() runs by default: local, port 80 to web:80, on host h.
 */
const rule = (id: string, changes: Partial<PortForwardRule> = {}) =>
  ({
    id,
    type: 'local',
    hostId: 'h',
    localPort: 80,
    remoteHost: 'web',
    remotePort: 80,
    ...changes,
  }) as PortForwardRule;
/**
 * Has no ruleId unless a row gives one, and so is matched by what it does.
 */
const forward = (forwardId: string, changes: Partial<ManagedPortForward> = {}) =>
  ({
    forwardId,
    sessionId: 'session of h',
    mode: 'local',
    listenHost: '127.0.0.1',
    listenPort: 80,
    targetHost: 'web',
    targetPort: 80,
    ...changes,
  }) as ManagedPortForward;

// The columns: the end of the test's name, rules, forwards, forward ids by rule id, and ids of
// forwards without a rule.
test.each<[string, PortForwardRule[], ManagedPortForward[], Record<string, string>, string[]]>([
  ['the first rule that asks for it', [rule('a'), rule('b')], [forward('1')], { a: '1' }, []],
  ['the rule it was started for', [rule('a'), rule('b')], [forward('1', { ruleId: 'b' })], { b: '1' }, []],
  [
    'that rule also after the rule was changed',
    [rule('a', { localPort: 81 })],
    [forward('1', { ruleId: 'a' })],
    { a: '1' },
    [],
  ],
  ['nobody when its rule is gone', [rule('a')], [forward('1', { ruleId: 'gone' })], {}, ['1']],
  [
    'the rule of a bastion asset',
    [rule('a', { hostId: 'zorvane:p%2F1/x' })],
    [forward('1', { sessionId: 'session of zorvane:p/1:x' })],
    { a: '1' },
    [],
  ],
  ['nobody on another host', [rule('a', { hostId: 'other' })], [forward('1')], {}, ['1']],
])('a running forward belongs to %s', (_, rules, forwards, matched, others) => {
  // Stands in for the lookup of a session's host: 'session of h' gives 'h'.
  const found = matchForwards(rules, forwards, (sessionId) => sessionId.replace('session of ', ''));
  // Only ids are compared, so the map becomes a plain object such as { a: '1' }.
  expect(Object.fromEntries([...found.byRuleId].map(([id, { forwardId }]) => [id, forwardId]))).toEqual(
    matched,
  );
  expect(found.others.map(({ forwardId }) => forwardId)).toEqual(others);
});
