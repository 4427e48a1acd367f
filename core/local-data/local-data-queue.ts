// Every change of the user's data runs here, one after another (mutex), so that changes never interleave and sync never sees
// half of one. A step must not wait for another queued operation, which would wait for it: it uses the `Internal` forms.

let lastStep: Promise<unknown> = Promise.resolve();

export function withLocalDataAccess<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  const step = lastStep.then(work);
  lastStep = step.catch(() => {});
  return step;
}

/**
 * Reads records that belong together, with no change between them. It holds up none, as a locked keyring may take long to
 * answer, but reads anew when one has come meanwhile.
 */
export async function readUnchanged<Result>(read: () => Promise<Result>): Promise<Result> {
  for (;;) {
    const step = lastStep;
    await step;
    const [result] = await Promise.allSettled([read()]);
    if (step !== lastStep) continue;
    if (result.status === 'rejected') throw result.reason;
    return result.value;
  }
}
