import { expect, test } from 'vitest';
import { adaptiveLayoutMode } from './adaptive-layout-mode.ts';

test.each([
  [599, 1000, 1, 'compact'],
  [600, 1000, 1, 'medium'],
  [767, 1000, 1, 'medium'],
  [768, 600, 1.25, 'expanded'],
  [768, 599, 1, 'medium'],
  [1024, 768, 1.3, 'medium'],
  [500, 1000, 2, 'compact'],
])('a window of %d by %d with text size %d is %s', (width, height, fontScale, mode) => {
  expect(adaptiveLayoutMode(width, height, fontScale)).toBe(mode);
});
