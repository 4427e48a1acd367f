/*
 * Tests the pure functions that turn one state of open tabs and screens into the next, with no
 * browser or screen stack involved. States are built up from `onlyHosts`, changed, then compared
 * whole or as a short text. Cleaning of parameters and of kept history is covered at the end.
 */
import { expect, test } from 'vitest';
import {
  dismissedTo,
  type OpenScreen,
  type OpenScreens,
  onlyHosts,
  openIn,
  readableParameters,
  reopened,
  withFrontReplaced,
  withoutFront,
  withScreen,
  withTab,
} from './open-screens.ts';
import type { Path } from './paths.ts';

/**
 * The key defaults to the path; a test gives its own where it must show which of two screens with
 * one path survived.
 */
const screen = (path: Path, key: string = path, parameters = {}): OpenScreen => ({ key, path, parameters });
const pushed = (...screens: OpenScreen[]) => screens.reduce(withScreen, onlyHosts);
/**
 * Tabs, a bar, then the keys of the screens: `/ | a /sftp /about`.
 */
const paths = ({ tabs, screens }: OpenScreens) => [...tabs, '|', ...screens.map(({ key }) => key)].join(' ');

test('back leads through the tabs in the order of their last visit', () => {
  // The second visit moves `/sessions` to the end instead of listing it twice.
  let open = (['/sessions', '/more', '/sessions'] as const).reduce(withTab, onlyHosts);
  expect(paths(open)).toBe('/ /more /sessions |');
  open = withoutFront(open);
  expect(paths(open)).toBe('/ /more |');
  // The first step leaves `/`, the second changes nothing, since the last tab stays.
  open = withoutFront(withoutFront(open));
  expect(paths(open)).toBe('/ |');
  expect(paths(withTab(pushed(screen('/settings')), '/'))).toBe('/ |');
});

test('a screen that is dismissed to keeps its place and state, else it takes the front', () => {
  const open = pushed(screen('/host-form', 'a', { hostId: '1' }), screen('/sftp'), screen('/terminal'));
  // Key `a` shows that the open screen was kept; only its hostId comes from the new one.
  const back = dismissedTo(open, screen('/host-form', 'b', { hostId: '2' }));
  expect(back.screens).toEqual([screen('/host-form', 'a', { hostId: '2' })]);
  expect(paths(dismissedTo(open, screen('/about')))).toBe('/ | a /sftp /about');
  expect(paths(withFrontReplaced(onlyHosts, screen('/about')))).toBe('/ | /about');
});

test('forward opens again what still builds on what is open', () => {
  const now = pushed(screen('/host-form', 'a', { hostId: 'new' }));
  const earlier = pushed(screen('/host-form', 'a', { hostId: 'old' }), screen('/sftp'));
  // Keys decide whether the states match, so the differing hostId doesn't matter and the present
  // one, `new`, wins.
  expect(reopened(now, earlier).screens).toEqual([now.screens[0], screen('/sftp')]);
  expect(reopened(pushed(screen('/about')), earlier)).toEqual(pushed(screen('/about')));
  expect(paths(reopened(onlyHosts, withTab(onlyHosts, '/more')))).toBe('/ /more |');
});

test('a screen gets only what it reads', () => {
  const given = { sessionId: 's', hostId: undefined, command: 'rm' };
  expect(readableParameters('/terminal', given)).toEqual({ sessionId: 's' });
});

test('the browser leads home where another program or version has left what can not be shown', () => {
  const good = withTab(onlyHosts, '/more');
  const settings = screen('/settings');
  expect(openIn({ ...good, screens: [settings] })).toEqual({ ...good, screens: [settings] });
  expect(openIn({ ...good, screens: Array(3000).fill(settings) }).screens).toHaveLength(50);
  // Some of these make `openIn` throw, such as the terminal without parameters; others fail its
  // check of the tabs.
  for (const kept of [
    undefined,
    'any',
    { tabs: 1, screens: [] },
    { tabs: [], screens: [] },
    { tabs: ['/settings'], screens: [] },
    { tabs: ['/'], screens: [{ key: 'a', path: '/terminal' }] },
    { tabs: ['/'], screens: [{ ...settings, path: 'last-year' }] },
  ])
    expect(openIn(kept as never)).toEqual(onlyHosts);
});
