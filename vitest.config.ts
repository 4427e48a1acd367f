import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['**/*.test.ts'],
    exclude: ['node_modules', 'dist', 'e2e'],
    environment: 'node',
    retry: process.env.CI ? 1 : 0,
    // Real servers and key work take their time on a loaded machine.
    testTimeout: 30_000,
    expect: { poll: { timeout: 15_000 } },
    // Keys of test data stay out of the developer's keyring.
    env: { VELMORA_KEYRING: '0' },
    hookTimeout: 60_000,
  },
});
