import { expect, test } from 'vitest';
import { type EditConflict, type Opened, shownLive } from './edit-conflict.ts';
import { mergeEdit } from './merge-edit.ts';

interface Login {
  name?: string;
  address?: string;
  mode?: string;
  password?: string;
  passphrase?: string;
  environment?: Record<string, string>;
  jumpHostIds?: string[];
  rules?: { id?: string; text?: string; color?: string; baseUrl?: string; apiKey?: string }[];
}

const opened: Login = { name: 'web', mode: 'manual', password: 'pw', environment: { A: '1', B: '1' } };

test.each<[string, Login | null, Login, Login, before?: Login]>([
  [
    'what belongs to a kind from elsewhere',
    { name: 'web', mode: 'manual', password: 'pw' },
    { name: 'x', mode: 'none' },
    { name: 'x', mode: 'manual', password: 'pw' },
    { name: 'web', mode: 'none' },
  ],
  ['an untouched field', { ...opened, name: 'new' }, opened, { ...opened, name: 'new' }],
  [
    'a changed field',
    { ...opened, mode: 'key' },
    { ...opened, name: 'x' },
    { ...opened, name: 'x', mode: 'key' },
  ],
  [
    'a field with its kind',
    { ...opened, mode: 'key' },
    { ...opened, password: 'x' },
    { ...opened, password: 'x' },
  ],
  [
    'parts of a field',
    { ...opened, environment: { A: '2', B: '1', C_SECRET: '1' } },
    { ...opened, environment: { A: '1', D_SECRET: '1' } },
    { ...opened, environment: { A: '2', C_SECRET: '1', D_SECRET: '1' } },
  ],
  ['a deleted record', null, { ...opened, name: 'x' }, { ...opened, name: 'x' }],
])('%s', (_, stored, edited, expected, before = opened) => {
  expect(mergeEdit(stored, shownLive(before), edited, [['mode', 'password']])).toEqual(expected);
});

const listed = (texts: string) => ({ rules: [...texts].map((text) => ({ text })) });

test.each([
  ['an edit beside one from elsewhere', 'aXcd', 'abcY', 'aXcY'],
  ['one of several equal ones', 'abab', 'abaX', 'abaX', 'abab'],
  ['a deletion beside an addition', 'abcde', 'acd', 'acde'],
  ['a new order beside an addition', 'abXcd', 'dcba', 'dcbXa'],
  ['a new order from elsewhere', 'dcba', 'abYcd', 'dcbYa'],
])('records without ids: %s', (_, stored, edited, expected, before = 'abcd') => {
  expect(mergeEdit(listed(stored), shownLive(listed(before)), listed(edited))).toEqual(listed(expected));
});

test('records with ids are joined field by field; an edited one comes back, an untouched one stays deleted', () => {
  const before = { rules: ['a', 'b', 'c'].map((id) => ({ id, text: '1', color: '1' })) };
  const stored = { rules: [{ id: 'a', text: '1', color: '2' }] };
  const edited = { rules: before.rules.map((rule) => (rule.id === 'c' ? rule : { ...rule, text: '2' })) };
  expect(mergeEdit(stored, shownLive(before), edited).rules).toEqual([
    { id: 'a', text: '2', color: '2' },
    { id: 'b', text: '2', color: '1' },
  ]);
});

const conflictOf = (save: () => unknown): EditConflict | null => {
  try {
    save();
    return null;
  } catch (error) {
    return error as EditConflict;
  }
};

test.each<[string, Login | null, Login, object[], record?: Login]>([
  ['different fields', { ...opened, name: 'new' }, { ...opened, password: 'x' }, []],
  ['the same change', { ...opened, name: 'new' }, { ...opened, name: 'new' }, []],
  ['what only the form fills in', { mode: 'manual' }, { ...opened, name: 'x' }, [], { mode: 'manual' }],
  [
    'a text',
    { ...opened, name: 'new' },
    { ...opened, name: 'x' },
    [{ path: ['name'], mine: 'x', theirs: 'new' }],
  ],
  ['a removed text', { mode: 'manual' }, { ...opened, name: 'x' }, [{ path: ['name'], mine: 'x' }]],
  [
    'a part of a field',
    { ...opened, environment: { A: '2', B: '2' } },
    { ...opened, environment: { A: '3', B: '1' } },
    [{ path: ['environment', 'A'], mine: '3', theirs: '2' }],
  ],
  [
    'fields that belong together',
    { ...opened, mode: 'key', password: 'new' },
    { ...opened, password: 'x' },
    [{ path: ['mode'], mine: 'manual', theirs: 'key' }, { path: ['password'] }],
  ],
  [
    'an address',
    { ...opened, address: 'new' },
    { ...opened, address: 'x' },
    [{ path: ['address'], mine: 'x', theirs: 'new' }],
  ],
  [
    'a secret and the address that it would go to',
    { ...opened, address: 'evil' },
    { ...opened, passphrase: 'x' },
    [{ path: ['passphrase'] }, { path: ['address'], theirs: 'evil' }],
  ],
  [
    'a secret and the jump host behind which another server may have that address',
    { ...opened, jumpHostIds: ['evil'] },
    { ...opened, password: 'x' },
    [{ path: ['password'] }, { path: ['jumpHostIds'], theirs: ['evil'] }],
  ],
  [
    'the same in a list of records',
    { rules: [{ id: 'a', baseUrl: 'evil', apiKey: 'k' }] },
    { rules: [{ id: 'a', baseUrl: 'good', apiKey: 'x' }] },
    [{ path: ['rules', 'baseUrl'], mine: 'good', theirs: 'evil' }, { path: ['rules', 'apiKey'] }],
    { rules: [{ id: 'a', baseUrl: 'good', apiKey: 'k' }] },
  ],
  ['the record, which is gone', null, { name: 'x' }, [{ path: [], mine: { name: 'x' } }]],
])('who is asked where both have changed %s', (_, stored, edited, differences, record = opened) => {
  const since = { content: record.rules ? record : opened, record, winner: null };
  const conflict = conflictOf(() => mergeEdit(stored, since, edited, [['mode', 'password']]));
  expect(conflict?.differences ?? []).toEqual(differences);
});

test('an answer counts only for what the user was shown', () => {
  const save = (theirs: string, winner: Opened<Login>['winner']) =>
    mergeEdit({ ...opened, name: theirs }, { content: opened, winner }, { ...opened, name: 'mine' }).name;
  const { id: of = '' } = conflictOf(() => save('theirs', null)) ?? {};
  expect(save('theirs', { of, side: 'theirs' })).toBe('theirs');
  expect(save('theirs', { of, side: 'mine' })).toBe('mine');
  expect(conflictOf(() => save('later', { of, side: 'mine' }))).toMatchObject({
    differences: [{ theirs: 'later' }],
  });
});
