import { expect, test } from 'vitest';
import { syncPageStatus } from './sync-page-status.ts';

const idle = { phase: 'idle', error: null, conflict: false } as const;
const synced = {
  status: idle,
  busy: false,
  locked: false,
  pending: false,
  localVersion: 4,
  remoteVersion: 4,
};

test.each([
  ['checked', {}],
  ['changed', { remoteVersion: 5 }],
  ['empty', { remoteVersion: null }],
  ['pending', { remoteVersion: null, pending: true }],
  ['unknown', { remoteVersion: undefined, pending: true }],
  ['locked', { remoteVersion: undefined, locked: true }],
  ['failed', { status: { ...idle, error: 'No way' }, locked: true }],
  ['conflict', { status: { ...idle, error: 'Both have changed', conflict: true } }],
  ['working', { status: { ...idle, phase: 'uploading', conflict: true } }],
  ['working', { busy: true, status: { ...idle, error: 'No way' } }],
] as const)('%s with %o', (expected, change) => {
  expect(syncPageStatus({ ...synced, ...change })).toBe(expected);
});
