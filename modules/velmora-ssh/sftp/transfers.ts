/*
 * Runs transfers and emits their progress and outcome, with a way to stop each by its id. `run`
 * keeps an AbortController in the shared `running` map for as long as the work lasts; `cancel`
 * looks it up there, and the end of the session aborts the same one. The error given to the abort
 * later decides whether the outcome is told as cancelled or failed.
 */
import { failureWords } from '#contract/failure.ts';
import type { SFTPTransferProgress } from '#contract/ssh/sftp.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';

/** What a running transfer listens to, and whom it tells how far it is. */
export interface TransferWatch {
  signal: AbortSignal;
  /** Called once before the first byte. */
  report(transferred: number, total: number): void;
}

export interface Transfers {
  run(session: Session, transferId: string, transfer: (watch: TransferWatch) => Promise<void>): Promise<void>;
  /**
   * True only means that the stop was asked for: `run` still has to settle. False means that no
   * transfer has this id.
   */
  cancel(transferId: string): boolean;
}

const timeBetweenReports = 100;
/** A dead connection answers no request to tidy up. */
const timeToTidyUp = 1500;

export function createTransfers(emit: (progress: SFTPTransferProgress) => void): Transfers {
  const running = new Map<string, AbortController>();

  return {
    async run(session, transferId, transfer) {
      const stop = new AbortController();
      const amount = { transferred: 0, total: 0 };
      let reportedAt = Number.NEGATIVE_INFINITY;
      const tell = (status: { status: 'running' | 'completed' | 'cancelled' } | FailedStatus) => {
        emit({ transferId, ...amount, ...status });
      };
      const report = (transferred: number, total: number) => {
        // Kept even when the report is dropped, so that the final status carries the latest
        // numbers. With calls at 0, 40 and 120 ms, the second is not emitted.
        Object.assign(amount, { transferred, total });
        const now = performance.now();
        if (stop.signal.aborted || now - reportedAt < timeBetweenReports) return;
        reportedAt = now;
        tell({ status: 'running' });
      };

      const sessionEnd = Promise.withResolvers<never>();
      // `sessionEnd` can only reject. It frees `run` from a transfer that does not react to the
      // abort.
      const work = Promise.race([transfer({ signal: stop.signal, report }), sessionEnd.promise]);
      const forgetSession = session.onEnd(async () => {
        const reason = new Error(failureWords.connectionClosed);
        stop.abort(reason);
        setTimeout(() => sessionEnd.reject(reason), timeToTidyUp).unref();
        await work.catch(() => {});
      });
      running.set(transferId, stop);
      try {
        await work;
        // A transfer may return normally although it was aborted, and would otherwise be told as
        // completed.
        stop.signal.throwIfAborted();
        tell({ status: 'completed' });
      } catch (thrown) {
        // After an abort, whatever the transfer threw is a consequence; the reason of the abort is
        // what counts.
        const error = stop.signal.aborted ? stop.signal.reason : thrown;
        const { message } = error as Error;
        tell(message === failureWords.cancelled ? { status: 'cancelled' } : { status: 'failed', message });
        throw error;
      } finally {
        running.delete(transferId);
        forgetSession();
      }
    },
    cancel(transferId) {
      const stop = running.get(transferId);
      stop?.abort(new Error(failureWords.cancelled));
      return stop !== undefined;
    },
  };
}

type FailedStatus = { status: 'failed'; message: string };
