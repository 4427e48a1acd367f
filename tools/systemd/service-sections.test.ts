import { expect, test } from 'vitest';
import type { SystemdService } from '#contract/ssh/systemd.ts';
import { type ServiceFilter, serviceSections } from './service-sections.ts';

const service = (name: string, activeState: string, subState = '', origin = 'system') =>
  ({ name, activeState, subState, origin }) as SystemdService;

const services = [
  service('ssh', 'active', 'running'),
  service('Cron', 'active', 'failed'),
  service('slow', 'activating'),
  service('shop', 'failed', 'failed', 'custom'),
  service('old', 'inactive', 'dead', 'custom'),
];

test.each<[ServiceFilter, string[][]]>([
  [
    'all',
    [
      ['old', 'shop'],
      ['Cron', 'slow', 'ssh'],
    ],
  ],
  ['running', [[], ['Cron', 'ssh']]],
  ['stopped', [['old'], ['slow']]],
  ['failed', [['shop'], ['Cron']]],
])('the services that are "%s", the own ones first', (filter, expected) => {
  const sections = serviceSections(services, filter);
  expect(sections.map(({ items }) => items.map(({ name }) => name))).toEqual(expected);
});
