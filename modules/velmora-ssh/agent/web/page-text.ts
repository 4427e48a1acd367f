import { ToolFailure } from '#modules/velmora-ssh/agent/tools/tool.ts';
import { workBeside } from '#modules/velmora-ssh/work-beside.ts';

const worker = new URL('./page-text-worker.ts', import.meta.url);

/** The text of an HTML page. */
export async function pageText(html: string, signal: AbortSignal): Promise<string> {
  try {
    return await workBeside<string>(worker, html, { timeMs: 5_000, memoryMb: 256, signal });
  } catch {
    signal.throwIfAborted();
    throw new ToolFailure('The page is too large to be read.');
  }
}
