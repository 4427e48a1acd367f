import { expect, test } from 'vitest';
import type { AIMention } from '#hosts/assistant-hosts/ai-mention.ts';
import { typedMention, withMentions, withoutMention } from './mention-input.ts';
import {
  aiMentionMarkupToPlainText,
  aiMentionPlainTextToMarkup,
  buildAIMentionMarkup,
  parseAIMentionMarkup,
} from './mention-links.ts';

/**
 * The id follows the name unless a case needs two hosts of the same name.
 */
const host = (name: string, id = name): AIMention => ({ type: 'host', source: 'local', id, name });
const link = (name: string, id = name) => buildAIMentionMarkup(host(name, id));

test.each<AIMention>([
  host('web [prod] 1', 'a b&ü+c'),
  host('DOMAIN\\web', 'x)y'),
  { type: 'group', source: 'zorvane', id: '1', name: 'Servers', profileId: 'p 1' },
])('a link gives back what it was made of: $name', (mention) => {
  const text = `Look at ${buildAIMentionMarkup(mention)}, please`;
  // The text stands twice in the input but once in the result, as repeated mentions are dropped.
  expect(parseAIMentionMarkup(text + text)).toEqual([mention]);
  expect(aiMentionMarkupToPlainText(text)).toBe(`Look at @${mention.name}, please`);
});

test('a link of an unknown source names nobody, yet shows as text', () => {
  const text = '[a](velmora://mention/host?source=other&id=1) [b](velmora://mention/host?source=local)';
  expect(parseAIMentionMarkup(text)).toEqual([]);
  expect(aiMentionMarkupToPlainText(text)).toBe('@a @b');
});

test.each([
  ['@A 1 and @A 12, not me@A or @A12', ['A', 'A 1'], `${link('A 1')} and ${link('A')} 12, not me@A or @A12`],
  ['@A, look', ['A'], `@A, look ${link('A')}`],
  ['', ['A'], link('A')],
  ['@A.* ?', ['A.*'], `${link('A.*')} ?`],
])('mentions become links where they stand, else at the end: %s', (text, names, expected) => {
  expect(
    aiMentionPlainTextToMarkup(
      text,
      names.map((name) => host(name)),
    ),
  ).toBe(expected);
});

test('two hosts of one name are told apart', () => {
  const [one, two] = [host('web', '1'), host('web', '2')];
  expect(aiMentionPlainTextToMarkup('@web up?', [one, two, one])).toBe(
    `${link('web', '1')} up? ${link('web', '2')}`,
  );
  // The name stays while the other host still bears it.
  const rest = withoutMention({ text: 'ask @web', mentions: [one, two] }, one);
  expect(rest).toEqual({ text: 'ask @web', mentions: [two] });
  expect(withoutMention(rest, two)).toEqual({ text: 'ask', mentions: [] });
});

test.each([
  ['ask @web now', 'ask now'],
  ['@web ask', 'ask'],
  ['ask\n@web', 'ask'],
  ['ask\n@web now, @webserver', 'ask\nnow, @webserver'],
])('a mention goes with one space: %j', (text, expected) => {
  expect(withoutMention({ text, mentions: [host('web')] }, host('web')).text).toBe(expected);
});

test.each([
  ['see ', 'see @', 5],
  ['see ', 'see @db', 7],
  ['see ', 'see @db now', null],
  ['mail', 'mail@', null],
  ['@', '@d', null],
  ['@db', '@d', null],
  ['a b', 'a @ b', null],
])('the picker opens for an "@" that was just written: %j, then %j', (before, after, caret) => {
  expect(typedMention(before, after)?.caret ?? null).toBe(caret);
});

test('a new choice takes the place of the "@" and of what is no longer chosen', () => {
  const [first, second, old] = [host('first'), host('second'), host('old')];
  const given = { text: 'with @old ask @fi now', mentions: [old] };
  expect(withMentions(given, [first, second], 17)).toEqual({
    text: 'with ask @first @second now',
    mentions: [first, second],
    caret: 24,
  });
  expect(withMentions({ text: 'ask @web', mentions: [] }, [host('web')], 8).text).toBe('ask @web ');
  // A mention that is already in the list isn't written again; just the "@" goes.
  expect(withMentions({ text: 'ask @', mentions: [old] }, [old], 5).text).toBe('ask ');
});
