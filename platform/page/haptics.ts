import type { Haptics } from '#contract/platform.ts';

export const browserHaptics: Haptics = {
  keyTap() {
    // Missing in some browsers.
    navigator.vibrate?.(10);
  },
};
