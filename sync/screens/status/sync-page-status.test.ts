import { expect, test } from 'vitest';
import { envelopeSignature } from '#sync/remote/sync-envelope-format.ts';
import { syncPageStatus } from './sync-page-status.ts';

const idle = { phase: 'idle', error: null, conflict: false } as const;
const remote = { version: 4, device: '', deviceId: 'a', updatedAt: 1, envelopeSha256: 'x', data: '' };
const synced = {
  status: idle,
  busy: false,
  locked: false,
  pending: false,
  lastSignature: envelopeSignature(remote),
  remote,
};

test.each([
  ['checked', {}],
  ['changed', { remote: { ...remote, envelopeSha256: 'y' } }],
  ['empty', { remote: null }],
  ['pending', { remote: null, pending: true }],
  ['unknown', { remote: undefined, pending: true }],
  ['locked', { remote: undefined, locked: true }],
  ['failed', { status: { ...idle, error: 'No way' }, locked: true }],
  ['serverKey', { status: { ...idle, error: 'Who is it?', isServerUnknown: true }, locked: true }],
  ['conflict', { status: { ...idle, error: 'Both have changed', conflict: true } }],
  ['working', { status: { ...idle, phase: 'uploading', conflict: true } }],
  ['working', { busy: true, status: { ...idle, error: 'No way' } }],
] as const)('%s with %o', (expected, change) => {
  expect(syncPageStatus({ ...synced, ...change })).toBe(expected);
});
