import { beforeEach, expect, test } from 'vitest';
import type { KeyboardFrame } from '#contract/platform.ts';
import { createObserved } from '#platform/observed.ts';
import { TerminalInteractions } from './terminal-interactions.ts';

const frame = createObserved<KeyboardFrame | null>(null);
const keyboardUp = { top: 500, height: 344 };
let done: string[] = [];
let isForTerminal = true;
let hasOnScreenKeyboard = true;
let isFullScreen = false;
let isAtPrompt = true;
let arrives = true;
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
      textBeforeCursor: async () => '$ ',
      hasFullScreenProgram: async () => isFullScreen,
      setControlModifier: hold('Ctrl'),
      setMetaModifier: async () => {},
      setShiftModifier: async () => {},
    },
  };
};

beforeEach(() => {
  done = [];
  isForTerminal = true;
  hasOnScreenKeyboard = true;
  isFullScreen = false;
  isAtPrompt = true;
  arrives = true;
  frame.set(null);
  interactions = new TerminalInteractions({
    keyboard: { frame, dismiss: () => done.push('keyboard away') },
    haptics: { keyTap() {} },
    isKeyboardForTerminal: () => isForTerminal,
    hasOnScreenKeyboard: () => hasOnScreenKeyboard,
    async typeAtPrompt(id, text) {
      if (isAtPrompt) done.push(`${id} < ${text}`);
      return isAtPrompt;
    },
    openForCommand: (id, command) => done.push(`beside ${id}: ${command}`),
    showFailure() {},
    keepOverlay() {},
    async write(id, text) {
      done.push(`${id} < ${text}`);
      return arrives;
    },
  });
  interactions.registerTerminalHandle('one', view('one'));
  interactions.registerTerminalHandle('two', view('two'));
  interactions.showSession('one');
  interactions.followKeyboard();
});

test('keyboard and panel take turns', () => {
  frame.set(keyboardUp);
  interactions.showPanel('keys');
  expect(interactions.get().panel).toBe(null);
  expect(done).toEqual(['one: blur', 'keyboard away']);
  frame.set(null);
  expect(interactions.get().panel).toBe('keys');
  frame.set(keyboardUp);
  expect(interactions.get().panel).toBe(null);

  interactions.showPanel('themes');
  interactions.dismissKeyboard();
  frame.set(null);
  expect(interactions.get().panel).toBe(null);
});

test('a panel stays open for the keyboard of its own questions', () => {
  interactions.showPanel('tmux');
  isForTerminal = false;
  frame.set(keyboardUp);
  expect(interactions.get()).toMatchObject({ panel: 'tmux', keyboardVisible: false });
});

test('a keyboard of the device goes on typing once a tool is closed', () => {
  hasOnScreenKeyboard = false;
  interactions.openOverlay('docker');
  expect(done).not.toContain('one: blur');
});

test('a command of a tool runs in the terminal that it was asked for, or beside it, and in no other', async () => {
  interactions.openOverlay('docker');
  await interactions.runCommand('two', 'reboot');
  await interactions.runCommand('one', ' ');
  expect(interactions.get().overlay).toBe('docker');
  await interactions.runCommand('one', 'top');
  expect(interactions.get().overlay).toBe(null);
  isAtPrompt = false;
  await interactions.runCommand('one', 'top');
  expect(done.filter((each) => / < |beside/.test(each))).toEqual(['one < S\x05\x15top\r', 'beside one: top']);
});

test('a snippet never runs with what stands half typed before it', async () => {
  await interactions.runSnippet('df -h');
  isFullScreen = true;
  await interactions.runSnippet(':w');
  expect(done).toEqual(['one < \x05\x15df -h\n', 'one < :w\n']);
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
  interactions.showPanel('snippets');
  interactions.focusByItself(true);
  interactions.showPanel(null);
  interactions.focusByItself(true);
  expect(done.filter((each) => each.endsWith('focus'))).toEqual(['one: focus', 'two: focus']);
});

test('what is typed after a line whose rest was lost is a command of its own, unless the line is edited', async () => {
  const loseRest = async () => {
    arrives = false;
    interactions.handleTerminalInput('one', '-backups');
    await new Promise((resolve) => setTimeout(resolve));
    arrives = true;
    done = [];
  };
  for (const next of ['l', '\r', '\x1b[200~ls\x1b[201~', '\tls']) {
    await loseRest();
    interactions.handleTerminalInput('one', next);
    interactions.handleTerminalInput('one', 's');
    expect(done).toEqual([`one < \x05\x15${next}`, 'one < s']);
  }
  for (const next of ['\x1b[D', '\x1bOD', '\x1bb', '\x7f', '\x01', '\x03']) {
    await loseRest();
    interactions.handleTerminalInput('one', next);
    interactions.handleTerminalInput('one', 's');
    expect(done).toEqual([`one < ${next}`, 'one < s']);
  }
  await loseRest();
  await interactions.runCommand('one', 'top');
  interactions.handleTerminalInput('one', 'q');
  expect(done.at(-1)).toBe('one < q');

  // One that has lost only its Enter still stands there whole.
  arrives = false;
  interactions.handleTerminalInput('one', '\r');
  await new Promise((resolve) => setTimeout(resolve));
  arrives = true;
  interactions.handleTerminalInput('one', '\r');
  expect(done.slice(-2)).toEqual(['one < \r', 'one < \r']);

  isFullScreen = true;
  arrives = false;
  interactions.handleTerminalInput('one', 'i');
  await new Promise((resolve) => setTimeout(resolve));
  interactions.handleTerminalInput('one', 'j');
  expect(done.at(-1)).toBe('one < j');
});
