import { arch, platform } from 'node:os';
import type { DiagnosticsCalls } from '#contract/ssh/diagnostics.ts';

/** Sends what the privacy settings promise and nothing else. Without an address there is nobody to tell. */
export const createStartupReport = (address = ''): Pick<DiagnosticsCalls, 'reportStartupTelemetry'> => ({
  async reportStartupTelemetry(deviceId, appVersion, enabled) {
    if (!enabled || !address) return;
    const answer = await fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ deviceId, appVersion, os: platform(), arch: arch() }),
      signal: AbortSignal.timeout(15_000),
      redirect: 'error',
    });
    await answer.body?.cancel();
  },
});
