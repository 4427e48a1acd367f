import { beforeEach, expect, test, vi } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import { installPlatform } from '#platform/platform.ts';
import { LocalDirtyConflictError } from '#sync/engine/sync-conflict-errors.ts';
import { type ConflictDecision, withConflictDecision } from './decide-conflict.ts';

/** What the user presses, one question after the other. */
let answers: string[];
beforeEach(() => {
  answers = [];
  installPlatform({ alerts: { show: async () => answers.shift() ?? 'cancel' } } as unknown as Platform);
});

const conflict = (signature: string) => new LocalDirtyConflictError(5, 4, signature);

test('does the work again as the user decides, about the cloud that he was told of', async () => {
  answers = ['upload', 'confirm', 'download', 'confirm'];
  const work = vi
    .fn<(decision?: ConflictDecision) => Promise<string>>()
    .mockRejectedValueOnce(conflict('first'))
    .mockRejectedValueOnce(conflict('second'))
    .mockResolvedValueOnce('done');
  await expect(withConflictDecision(work)).resolves.toBe('done');
  expect(work.mock.calls).toEqual([
    [undefined],
    [{ action: 'upload', expectedRemoteSignature: 'first' }],
    [{ action: 'download', expectedRemoteSignature: 'second' }],
  ]);
});

test.each([
  ['he cancels', ['cancel'], conflict('a')],
  ['he shrinks from losing the local data', ['download', 'cancel'], conflict('a')],
  ['he shrinks from replacing what other devices have', ['upload', 'cancel'], conflict('a')],
  ['a new sync may settle it', ['upload'], new LocalDirtyConflictError(5, 4, 'a', undefined, true)],
  ['something else has failed', ['upload'], new Error('The server is away')],
])('replaces nothing when %s', async (_, pressed, error) => {
  answers = pressed;
  const work = vi.fn(() => Promise.reject(error));
  await expect(withConflictDecision(work)).rejects.toBe(error);
  expect(work).toHaveBeenCalledOnce();
});
