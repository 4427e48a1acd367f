import { isActiveSFTPTransfer, type SFTPTransfer } from '#session/sftp-transfer.ts';

/** Only what still wants the user's eye is shown. */
export const isVisibleSFTPTransfer = (transfer: SFTPTransfer): boolean =>
  isActiveSFTPTransfer(transfer) || transfer.status === 'failed';

/** How much of all of them is done, between 0 and 1; null while it can't be told. */
export function transferredPart(transfers: readonly SFTPTransfer[]): number | null {
  if (transfers.length === 0 || transfers.some(({ total }) => total <= 0)) return null;
  return Math.min(1, sumOf(transfers, 'transferred') / sumOf(transfers, 'total'));
}

export const sumOf = (transfers: readonly SFTPTransfer[], field: 'transferred' | 'total'): number =>
  transfers.reduce((sum, transfer) => sum + transfer[field], 0);

export const formatPercent = (part: number): string => `${Math.round(part * 100)}%`;
