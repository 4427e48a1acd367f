/**
 * Measures the longest time in which nobody else was served, in milliseconds of work: what other programs take of a
 * loaded machine doesn't count. The returned function ends it.
 */
export function watchTurns(): () => number {
  let longest = 0;
  let before = worked();
  const timer = setInterval(() => {
    const now = worked();
    longest = Math.max(longest, now - before);
    before = now;
  }, 1);
  return () => {
    clearInterval(timer);
    return longest;
  };
}

/** Milliseconds of work that this thread has done. */
export function worked(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}
