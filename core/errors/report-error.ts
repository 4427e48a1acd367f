type Reporter = (error: unknown) => void;

let reporter: Reporter | null = null;

/** Where unexpected errors go: the diagnostics log, once the app has started it. */
export function setUserErrorReporter(next: Reporter): void {
  reporter = next;
}

/** For a failure that is dealt with, but should not pass unseen. Never throws. */
export function reportError(error: unknown): void {
  try {
    reporter?.(error);
  } catch {
    // A failing log must not hide the failure itself.
  }
}
