import { defineConfig } from '@playwright/test';
import { findChromium } from './e2e/find-chromium.ts';
import { patience } from './lab/patience.ts';

export default defineConfig({
  testDir: 'e2e',
  globalSetup: './e2e/built-pages.ts',
  outputDir: 'test-results',
  reporter: 'list',
  fullyParallel: true,
  // They wait more than they work, and the unit tests have half of the machine.
  workers: '75%',
  // Then it is no busy machine, but a fault that all of them meet.
  maxFailures: 10,
  // For whole tests. Single waits have `patience`.
  timeout: 600_000,
  expect: { timeout: patience() },
  forbidOnly: Boolean(process.env.CI),
  use: {
    actionTimeout: patience(),
    // Each click would wait until nothing slides any more. Tests of motion ask for it.
    reducedMotion: 'reduce',
    // A trace takes a third of the processor's time. For one of a failing test: --trace on.
    trace: 'on-first-retry',
    screenshot: 'only-on-failure',
    launchOptions: {
      executablePath: findChromium(),
      // SLOW_MS=600 finds the tests that need a quicker hand than a busy machine has.
      slowMo: Number(process.env.SLOW_MS ?? 0),
      // The last one: also without windows, foreign frames get a process of their own, as everywhere else.
      args: [
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        '--site-per-process',
        // Else Chromium keeps one more process ready for the next page, which most tests never open.
        '--renderer-process-limit=1',
      ],
    },
  },
  // What looks the same in both sizes, or tests the host, runs in one: the one of its tag.
  projects: [
    // Scale 1: an emulated factor doubles the text of xterm.js's GPU renderer.
    {
      name: 'phone',
      grepInvert: /@wide/,
      use: { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true, deviceScaleFactor: 1 },
    },
    { name: 'wide', grepInvert: /@phone/, use: { viewport: { width: 1280, height: 800 } } },
  ],
});
