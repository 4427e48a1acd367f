/*
 * Checks the pure functions behind the host form: what is handed over for saving, how the name
 * follows the address, and when saving is allowed.
 */
import { expect, test } from 'vitest';
import type { Host } from '../core/hosts/host.ts';
import { canSaveHost, hostFormDraft, hostInput, withAddress } from './host-form-draft.ts';

/**
 * Port 2222 differs from the default of 22, so a draft that dropped the stored port would fail the
 * tests.
 */
const stored = { id: 'h', name: 'web', address: 'a', port: 2222, groupId: 'g', authMode: 'manual' } as Host;

test('a stored password is only touched when the user has typed one', () => {
  const draft = hostFormDraft(stored);
  expect(hostInput(draft, stored)).toMatchObject({ id: 'h', groupId: 'g', port: 2222, password: undefined });
  // Spaces in a password are kept, unlike those around a name or an address.
  expect(hostInput({ ...draft, password: ' new ' }, stored).password).toBe(' new ');
  // An emptied field is a change of its own: '' is passed on, while null becomes undefined.
  expect(hostInput({ ...draft, password: '' }, stored).password).toBe('');
  // Typed before the user chose a saved credential instead.
  expect(hostInput({ ...draft, password: '', authMode: 'credential' }, stored).password).toBeUndefined();
});

test('the name follows the address until the user gives one', () => {
  const named = (draft = hostFormDraft(null), address = 'db.example.org') => withAddress(draft, address).name;
  expect(named()).toBe('db.example.org');
  // The first call makes name and address both 'db'. As they are equal, the name still counts as
  // following and becomes 'db2'.
  expect(named(withAddress(hostFormDraft(null), 'db'), 'db2')).toBe('db2');
  expect(named({ ...hostFormDraft(null), address: 'db', name: 'Data' })).toBe('Data');
  expect(named({ ...hostFormDraft(null), address: 'db', name: ' ' })).toBe('db.example.org');
});

// The text is converted with Number, which ignores outer spaces, turns '' into 0 and 'ssh' into
// NaN. Both of these then fail the check for a whole number from 1 to 65535.
test.each([
  ['22', true],
  [' 2222 ', true],
  ['65535', true],
  ['65536', false],
  ['0', false],
  ['', false],
  ['22.5', false],
  ['ssh', false],
])('a host with the port "%s" can be saved: %s', (port, expected) => {
  expect(canSaveHost({ ...hostFormDraft(stored), port }, [])).toBe(expected);
});

test('a host that signs in with a credential needs one that exists', () => {
  const draft = { ...hostFormDraft(stored), authMode: 'credential' as const, credentialId: 'c' };
  expect(canSaveHost(draft, [])).toBe(false);
  expect(canSaveHost(draft, [{ id: 'c' }])).toBe(true);
});
