const patienceMs = Number(process.env.PATIENCE ?? 10) * 1000;

/**
 * How long a single wait of a test lasts: PATIENCE, in seconds. What is wrong says so soon, but on a machine that is busy with
 * all tests at once, only what never comes is wrong. What takes longer by itself names its time.
 */
export const patience = (atLeastMs = 0): number => Math.max(patienceMs, atLeastMs);
