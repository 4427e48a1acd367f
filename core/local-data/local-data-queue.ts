// Every change of the user's data runs here, one after another, so that changes never interleave and sync never sees
// half of one. A step must not wait for another queued operation, which would wait for it: it uses the `Internal` forms.

let lastStep: Promise<unknown> = Promise.resolve();

export function withLocalDataAccess<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  const step = lastStep.then(work);
  lastStep = step.catch(() => {});
  return step;
}
