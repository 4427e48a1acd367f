import { expect, test, vi } from 'vitest';
import type { ReplacedFile, SFTPEntry } from '#contract/ssh/sftp.ts';
import { sshSessionManager } from '#session/sessions.ts';
import type { SFTPTransfer } from '#session/sftp-transfer.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { settleNames } from './upload-files.ts';

vi.mock('#ui/alerts/confirm-action.ts');

const version = { size: 3, modTime: 5 };
const entry = (path: string, changes = {}) => ({ path, ...version, ...changes }) as SFTPEntry;

test.each<[string, string, ReplacedFile | undefined, ReplacedFile, isAsked: boolean]>([
  ['a free name', '/free', undefined, null, false],
  ['a name that is taken', '/taken', undefined, version, true],
  ['the file that he has agreed to', '/taken', version, version, false],
  ['one that has come since', '/taken', null, version, true],
  ['one that has changed since, and may do so again', '/taken', { size: 2, modTime: 4 }, 'any', true],
  ['whatever stands there', '/taken', 'any', 'any', false],
  ['a name in other letters', '/TAKEN', undefined, version, true],
  ['one of two that differ in their letters', '/Both', undefined, { size: 7, modTime: 5 }, true],
  ['what is still on its way', '/coming', undefined, 'any', true],
])('an upload that replaces %s', async (_, remotePath, agreed, replaces, isAsked) => {
  const entries = [entry('/taken'), entry('/Both', { size: 7 }), entry('/both')];
  vi.spyOn(sshSessionManager, 'listSFTPDirectory').mockResolvedValue({ path: '/', entries });
  const other = { id: 'other', remotePath: '/coming', status: 'queued', server: {} } as SFTPTransfer;
  vi.spyOn(sshSessionManager, 'getTransfersSnapshot').mockReturnValue([other]);
  const ask = vi.mocked(confirmAction).mockReset().mockResolvedValue(true);
  const upload = { id: 'own', remotePath, ...(agreed !== undefined && { replaces: agreed }) };
  expect(await settleNames('session', '/', [upload])).toEqual([{ ...upload, replaces }]);
  expect(ask).toHaveBeenCalledTimes(isAsked ? 1 : 0);
});
