/*
 * Checks which drafts may be saved, what is wrong with a route of jump hosts, and what a draft
 * becomes when it is turned into the input for saving. The cases start from one stored ssh host
 * and its draft and change a few fields each, so a refusal can be traced to the field in question.
 */
import { expect, test } from 'vitest';
import type { Host, HostSecrets } from '#core/hosts/host.ts';
import { type HostFormDraft, hostFormDraft } from './host-form-draft.ts';
import {
  canSaveHost,
  findRouteProblem,
  type HostReferences,
  hostInput as readHostInput,
} from './host-input.ts';

/**
 * The environment value begins with a blank and holds a line feed, so it can't survive being
 * written as lines and parsed again.
 */
const stored = {
  id: 'h',
  name: 'web',
  address: 'a',
  port: 2222,
  protocol: 'ssh',
  groupId: 'g',
  authMode: 'manual',
  environment: { LANG: ' C\nx' },
} as unknown as Host;
const draft = hostFormDraft(stored);
/**
 * Null stands for lists that are still loading; a draft that refers to one of them can't be saved
 * yet.
 */
const nothing: HostReferences = {
  credentials: null,
  proxies: null,
  jumpHostIds: null,
  hasStoredOtpSecret: false,
};
const canSave = (changes: Partial<HostFormDraft>, references: Partial<HostReferences> = {}) =>
  canSaveHost({ ...draft, ...changes }, { ...nothing, ...references });

/**
 * Lets the cases leave the secrets out, which stands for secrets that could not be read.
 */
const hostInput = (changed: HostFormDraft, host: Host, secrets: HostSecrets = {}) =>
  readHostInput(changed, host, secrets);

test('the input holds what the form shows: stored secrets until the user types others', () => {
  const secrets = { password: 'pw', otpSecret: 'seed' };
  expect(hostInput(draft, stored, secrets)).toMatchObject({ id: 'h', groupId: 'g', port: 2222, ...secrets });
  expect(hostInput(draft, stored)).toMatchObject({ password: undefined, otpSecret: undefined });
  // Passwords are taken with their blanks, unlike the name and the address, which are trimmed.
  expect(hostInput({ ...draft, password: ' new ' }, stored).password).toBe(' new ');
  // An emptied password is a typed one: only null falls back to the stored password.
  expect(hostInput({ ...draft, password: '' }, stored).password).toBe('');
  // Typed before the user chose a saved credential instead.
  expect(hostInput({ ...draft, password: '', authMode: 'credential' }, stored).password).toBeUndefined();
});

// "0x16" is here because `Number` would read it as 22.
test.each([
  ['22', true],
  [' 2222 ', true],
  ['65535', true],
  ['65536', false],
  ['0', false],
  ['', false],
  ['22.5', false],
  ['ssh', false],
  ['0x16', false],
])('a host with the port "%s" can be saved: %s', (port, expected) => {
  expect(canSave({ port })).toBe(expected);
});

// The same timeout of "0" stops ssh but not telnet, which does not show the field and is let
// through before the timeout is looked at.
test.each<[Partial<HostFormDraft>, boolean]>([
  [{ address: ' web-1.example.org ' }, true],
  [{ address: 'fe80::1%eth0' }, true],
  [{ address: 'ssh ada@web -p 1' }, false],
  [{ address: 'ada@web' }, false],
  [{ address: 'web:22' }, false],
  [{ address: 'https://web' }, false],
  [{ connectTimeout: ' 20 ' }, true],
  [{ connectTimeout: '0' }, false],
  [{ connectTimeout: '' }, false],
  [{ connectTimeout: '0', protocol: 'telnet' }, true],
])('a host with %j can be saved: %s', (changes, expected) => {
  expect(canSave(changes)).toBe(expected);
});

// Each draft is tried twice, without and with the record it needs. `new Set('jk')` holds the two
// ids 'j' and 'k', as a string is iterated by character.
test.each<[string, Partial<HostFormDraft>, Partial<HostReferences>]>([
  ['a credential', { authMode: 'credential', credentialId: 'c' }, { credentials: [{ id: 'c' }] }],
  ['a proxy', { connectMode: 'proxy', proxyId: 'p' }, { proxies: [{ id: 'p' }] }],
  ['its jump hosts', { connectMode: 'jump', jumpHostIds: ['j', 'k'] }, { jumpHostIds: new Set('jk') }],
  ['a one-time secret', { otpEnabled: true, otpPrompt: 'Code' }, { hasStoredOtpSecret: true }],
])('a host can only be saved with %s when there is one', (_, changes, references) => {
  expect(canSave(changes)).toBe(false);
  expect(canSave(changes, references)).toBe(true);
});

// The id 'circular' is not among the allowed ones either, so its case also proves that a circle is
// reported before a missing host.
test.each([
  [['j'], null],
  [['j', 'gone'], 'errors:ssh.jumpHostMissing'],
  [['j', 'circular'], 'errors:ssh.jumpHostCycle'],
  [[], 'hosts:form.validation.jumpRequired'],
])('the way over %j has the problem %s', (ids, problem) => {
  const jumpHosts = { allowedIds: new Set('jk'), circularIds: new Set(['circular']) };
  expect(findRouteProblem(ids, jumpHosts)).toBe(problem);
});

test('a serial host is not held up by fields that it does not show', () => {
  // Port 0 is no valid port, yet it must come back unchanged: the input falls back to the port of
  // the stored host and only without a host to 22.
  const serial = { ...stored, protocol: 'serial', serialPort: '/dev/ttyUSB0', port: 0 } as Host;
  const unchanged = hostFormDraft(serial);
  expect(canSaveHost(unchanged, nothing)).toBe(true);
  expect(hostInput(unchanged, serial)).toMatchObject({ port: 0, encoding: 'utf-8', connectMode: 'direct' });
});

test('the environment is read line by line, and taken whole when nobody has touched it', () => {
  // `toBe` asks for the very same object, which proves that the untouched text was not parsed.
  expect(hostInput(draft, stored).environment).toBe(stored.environment);
  // Each line tests one rule: the first "=" separates, so B gets "x=y"; lines without "=" or with
  // a blank name are dropped; the second A replaces the value but keeps the first place.
  // `__proto__` has to end up as an ordinary entry, which `Object.fromEntries` does where a plain
  // assignment would not.
  const environmentText = 'A=1\r\n B = x=y \n\n=none\nnone\n =none\n__proto__=p\nA=2';
  const { environment = {} } = hostInput({ ...draft, environmentText }, stored);
  expect(Object.entries(environment)).toEqual([
    ['A', '2'],
    ['B', 'x=y'],
    ['__proto__', 'p'],
  ]);
});
