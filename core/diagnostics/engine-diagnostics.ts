import type { DiagnosticKind } from '#contract/ssh/diagnostics.ts';
import { platform } from '#platform/platform.ts';

/** False: this build keeps no log, which is not the same as an empty one. */
export const isDiagnosticsAvailable = (): boolean => Boolean(engine()?.readDiagnostics);

export const readDiagnostics = async (): Promise<string> => (await engine()?.readDiagnostics?.()) ?? '';

export async function clearDiagnostics(): Promise<void> {
  await engine()?.clearDiagnostics?.();
}

/** Never fails: whoever reports an error has enough to do with that one. */
export async function recordJSDiagnostic(kind: DiagnosticKind, text: string): Promise<void> {
  try {
    await engine()?.recordJSDiagnostic?.(kind, text);
  } catch {
    // There is no other place to tell.
  }
}

const engine = () => platform().modules.find('VelmoraSSH');
