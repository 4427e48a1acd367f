import type { Platform } from '#contract/platform.ts';
import { createObserved } from '#platform/observed.ts';

export function observeAppState(): Platform['appState'] {
  const current = () => (document.visibilityState === 'visible' ? 'active' : 'background');
  const state = createObserved<'active' | 'background'>(current());
  document.addEventListener('visibilitychange', () => state.set(current()));
  return state;
}
