import type { Terminal } from '@xterm/xterm';
import { readsPixels } from './reads-pixels.ts';
import {
  compareReversedColors,
  dimReadably,
  dimReadablyWithGPU,
  measureLetters,
  skipEmptySelections,
} from './xterm-internals.ts';

/** Missing where drawing without a GPU is faster. */
let renderer: typeof import('@xterm/addon-webgl') | undefined;
let preparing: Promise<void> | undefined;

/** Looks for a GPU, once in the life of the page. */
export function prepareGPU(): Promise<void> {
  preparing ??= (async () => {
    // The letters for the GPU are read from a canvas.
    if (readsPixels() && hasRealGPU()) renderer = await import('@xterm/addon-webgl');
  })();
  return preparing;
}

/** As xterm.js does it at first, and again after the GPU. */
export function drawWithoutGPU(terminal: Terminal): void {
  measureLetters(terminal);
  dimReadably(terminal);
  compareReversedColors(terminal);
  skipEmptySelections(terminal);
}

/** Draws with the GPU from now on, when there is one. Call the result to stop. */
export function drawWithGPU(terminal: Terminal, onLoss: () => void): () => void {
  if (!renderer) return () => {};
  const addon = new renderer.WebglAddon();
  let isActive = true;
  const stop = () => {
    if (!isActive) return;
    isActive = false;
    addon.dispose();
    drawWithoutGPU(terminal);
  };
  // Browsers take contexts away, from pages in the background for example. The slower way always works.
  addon.onContextLoss(() => {
    stop();
    onLoss();
  });
  try {
    terminal.loadAddon(addon);
    dimReadablyWithGPU(addon);
  } catch {
    stop();
  }
  return stop;
}

/** One that the processor imitates takes three times as long as drawing without it. */
function hasRealGPU(): boolean {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('webgl2', { failIfMajorPerformanceCaveat: true });
  if (!context) return false;
  const info = context.getExtension('WEBGL_debug_renderer_info');
  const name = String(context.getParameter(info ? info.UNMASKED_RENDERER_WEBGL : context.RENDERER));
  // Browsers allow few contexts at a time.
  context.getExtension('WEBGL_lose_context')?.loseContext();
  return !/swiftshader|llvmpipe|softpipe|software|basic render/i.test(name);
}
