import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { KeyRepeat } from './key-repeat.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a held key is pressed at once and then again and again; a touch that scrolls presses nothing', () => {
  const pressed: string[] = [];
  const repeat = new KeyRepeat<string>((key, isRepeated) => pressed.push(isRepeated ? `${key}…` : key));

  repeat.hold('up', false);
  expect(pressed.splice(0)).toEqual(['up']);
  vi.advanceTimersByTime(320 + 70);
  expect(pressed.splice(0)).toEqual(['up…', 'up…']);
  repeat.hold('down', false);
  vi.advanceTimersByTime(319);
  repeat.release();
  vi.advanceTimersByTime(1000);
  expect(pressed.splice(0)).toEqual(['down']);

  repeat.hold('esc', true);
  vi.advanceTimersByTime(60);
  repeat.cancel();
  vi.advanceTimersByTime(1000);
  expect(pressed.splice(0)).toEqual([]);
  repeat.hold('tab', true);
  vi.advanceTimersByTime(60);
  repeat.release();
  repeat.hold('enter', true);
  vi.advanceTimersByTime(120);
  repeat.release();
  vi.advanceTimersByTime(1000);
  expect(pressed).toEqual(['tab', 'enter']);
});
