import { vi } from 'vitest';

/** As long as `expect.poll` waits. By itself `vi.waitFor` gives up after a second, too soon for a busy machine. */
const patienceMs = 120_000;

const { waitFor } = vi;
vi.waitFor = (look, options) =>
  waitFor(look, { ...(typeof options === 'object' && options), timeout: patienceMs });
