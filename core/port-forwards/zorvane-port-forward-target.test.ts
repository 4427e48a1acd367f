import { expect, test } from 'vitest';
import {
  buildZorvanePortForwardTarget,
  parseZorvanePortForwardTarget,
} from './zorvane-port-forward-target.ts';

test.each([
  [' p1 ', ' a b ', 'zorvane:p1/a%20b', { profileId: 'p1', assetId: 'a b' }],
  ['', 'x/y', 'zorvane:x%2Fy', { profileId: '', assetId: 'x/y' }],
  ['p/1', 'ä:b', 'zorvane:p%2F1/%C3%A4%3Ab', { profileId: 'p/1', assetId: 'ä:b' }],
])('an asset (%j, %j) is found again', (profileId, assetId, text, target) => {
  expect(buildZorvanePortForwardTarget(profileId, assetId)).toBe(text);
  expect(parseZorvanePortForwardTarget(text)).toEqual(target);
});

test.each([
  ['  zorvane:p%2F1/a%2Fb/c  ', { profileId: 'p/1', assetId: 'a/b/c' }],
  ['zorvane:%E0%A4/x', { profileId: '', assetId: 'x' }],
  ['zorvane:p/%20', { profileId: 'p', assetId: '' }],
  ['Zorvane:p/a', null],
  ['abcdefgh23456789', null],
])('%j is read as %j', (text, target) => expect(parseZorvanePortForwardTarget(text)).toEqual(target));
