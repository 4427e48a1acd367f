import { defineConfig } from 'vitest/config';
import { patience } from './lab/patience.ts';

export default defineConfig({
  test: {
    include: ['**/*.test.ts'],
    exclude: ['node_modules', 'dist', 'e2e'],
    environment: 'node',
    // The browser's tests have the other half.
    maxWorkers: '50%',
    setupFiles: ['lab/patient-waits.ts', 'lab/unexpected-errors.ts'],
    // For whole tests. Single waits have `patience`.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: patience() } },
    // Keys of test data stay out of the developer's keyring.
    env: { VELMORA_KEYRING: '0' },
  },
});
