import type { Terminal } from '@xterm/xterm';
import { compareReversedColors, measureLetters, skipEmptySelections } from './xterm-internals.ts';

/** Missing where drawing without a GPU is faster. */
let renderer: typeof import('@xterm/addon-webgl') | undefined;
let preparing: Promise<void> | undefined;

/** Looks for a GPU, once in the life of the page. */
export function prepareGPU(): Promise<void> {
  preparing ??= (async () => {
    if (readsPixels() && hasRealGPU()) renderer = await import('@xterm/addon-webgl');
  })();
  return preparing;
}

/** As xterm.js does it at first, and again after the GPU. */
export function drawWithoutGPU(terminal: Terminal): void {
  measureLetters(terminal);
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
  } catch {
    stop();
  }
  return stop;
}

/**
 * The letters for the GPU are read from a canvas. Some browsers answer with noise instead, so that no page knows them again;
 * others only change a colour's last bit.
 */
function readsPixels(): boolean {
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return false;
  const color = [16, 32, 48];
  context.fillStyle = `rgb(${color})`;
  context.fillRect(0, 0, 1, 1);
  const { data } = context.getImageData(0, 0, 1, 1);
  return color.every((part, index) => Math.abs(part - (data[index] ?? 0)) < 4);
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
