import { beforeEach, expect, test } from 'vitest';
import type { KeyboardFrame } from '#contract/platform.ts';
import { createObserved } from '#platform/observed.ts';
import { TerminalInteractions } from './terminal-interactions.ts';

const frame = createObserved<KeyboardFrame | null>(null);
const keyboardUp = { top: 500, height: 344 };
let done: string[] = [];
let interactions: TerminalInteractions;

/** Tells what it is asked for. */
const view = (name: string) => {
  const note = (what: string) => async () => {
    done.push(`${name}: ${what}`);
  };
  const hold = (modifier: string) => async (on: boolean) => {
    done.push(`${name}: ${modifier} ${on ? 'on' : 'off'}`);
  };
  return {
    view: {
      focus: note('focus'),
      blur: note('blur'),
      paste: note('paste'),
      followOutput: async () => {},
      textBeforeCursor: async () => '',
      setControlModifier: hold('Ctrl'),
      setMetaModifier: async () => {},
      setShiftModifier: async () => {},
    },
  };
};

beforeEach(() => {
  done = [];
  frame.set(null);
  interactions = new TerminalInteractions({
    keyboard: { frame, dismiss: () => done.push('keyboard away') },
    haptics: { keyTap() {} },
    hasOnScreenKeyboard: () => true,
    write: (id, text) => done.push(`${id} < ${text}`),
  });
  interactions.registerTerminalHandle('one', view('one'));
  interactions.registerTerminalHandle('two', view('two'));
  interactions.showSession('one');
  interactions.followKeyboard();
});

test('keyboard and panel take turns', () => {
  frame.set(keyboardUp);
  interactions.setMode('keys');
  expect(interactions.get().dockMode).toBe('closed');
  expect(done).toEqual(['one: blur', 'keyboard away']);
  frame.set(null);
  expect(interactions.get().dockMode).toBe('keys');
  frame.set(keyboardUp);
  expect(interactions.get().dockMode).toBe('closed');

  interactions.setMode('themes');
  interactions.dismissKeyboard();
  frame.set(null);
  expect(interactions.get().dockMode).toBe('closed');
});

test('a modifier holds for one key of any keyboard, and only in the terminal that shows', () => {
  interactions.toggleModifier('control');
  interactions.pressKey('\x1b[A');
  interactions.pressKey('\x1b[A');
  expect(done.splice(0)).toEqual(['one: Ctrl on', 'one: Ctrl off', 'one < \x1b[1;5A', 'one < \x1b[A']);

  interactions.toggleModifier('control');
  interactions.handleTerminalInput('two', 'dropped');
  interactions.handleTerminalInput('one', '\x03');
  expect(done.splice(0)).toEqual(['one: Ctrl on', 'one: Ctrl off', 'one < \x03']);

  interactions.handleCursorKeyMode('one', { application: true });
  interactions.pressKey('\x1b[A');
  interactions.toggleModifier('control');
  interactions.showSession('two');
  interactions.pressKey('\x1b[A');
  expect(done).toEqual(['one < \x1bOA', 'one: Ctrl on', 'one: Ctrl off', 'two < \x1b[A']);
});

test('the keyboard comes by itself once for each session that is shown', () => {
  interactions.focusByItself(true);
  interactions.focusByItself(true);
  interactions.showSession('two');
  interactions.setMode('snippets');
  interactions.focusByItself(true);
  interactions.setMode('closed');
  interactions.focusByItself(true);
  expect(done.filter((each) => each.endsWith('focus'))).toEqual(['one: focus', 'two: focus']);
});
