import { vi } from 'vitest';
import { patience } from './patience.ts';

const { waitFor } = vi;
/** By itself it gives up after a second, too soon for a busy machine. */
vi.waitFor = (look, options) => {
  const asked = typeof options === 'object' ? options : { timeout: options };
  return waitFor(look, { ...asked, timeout: patience(asked.timeout) });
};
