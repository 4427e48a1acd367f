/*
 * Checks the functions that change several fields of a draft at once: the name along with the
 * address, and port and keep-alive along with the protocol or the restricted shell.
 */
import { expect, test } from 'vitest';
import { hostFormDraft, withAddress, withProtocol, withRestrictedShell } from './host-form-draft.ts';

test('the name follows the address until the user gives one', () => {
  const named = (draft = hostFormDraft(), address = 'db.example.org') =>
    withAddress(draft, 'address', address).name;
  expect(named()).toBe('db.example.org');
  // The name "db" equals the old address, so it counts as not the user's own and moves on to
  // "db2".
  expect(named(withAddress(hostFormDraft(), 'address', 'db'), 'db2')).toBe('db2');
  expect(named({ ...hostFormDraft(), address: 'db', name: 'Data' })).toBe('Data');
  expect(named({ ...hostFormDraft(), address: 'db', name: ' ' })).toBe('db.example.org');
});

test('another protocol brings its own port, and a restricted shell is never asked whether it is alive', () => {
  const telnet = withProtocol({ ...hostFormDraft(), port: '2222' }, 'telnet');
  expect(telnet.port).toBe('23');
  expect(withProtocol(telnet, 'ssh').port).toBe('22');

  const restricted = withRestrictedShell(hostFormDraft(), true);
  expect(restricted.sshKeepAlive).toBe(false);
  // Coming back to ssh sets keep-alive anew, so the restriction has to be taken into account there
  // as well.
  expect(withProtocol(withProtocol(restricted, 'telnet'), 'ssh').sshKeepAlive).toBe(false);
  expect(withRestrictedShell(restricted, false).sshKeepAlive).toBe(false);
});
