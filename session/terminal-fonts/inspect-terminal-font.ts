/*
 * Asks the platform's engine module for the facts of a font file, and rejects with an import error
 * where the module or its inspection function is absent.
 */
import type { TerminalFontFacts } from '#contract/ssh/fonts.ts';
import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';

export async function inspectTerminalFont(fileUri: string, fallbackName: string): Promise<TerminalFontFacts> {
  const engine = platform().modules.find('VelmoraSSH');
  if (!engine?.inspectTerminalFont) throw new AppError('errors:fonts.importUnsupported');
  return engine.inspectTerminalFont(fileUri, fallbackName);
}
