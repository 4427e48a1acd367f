import { history, redo, undo } from '@codemirror/commands';
import { EditorState, type TransactionSpec } from '@codemirror/state';
import { expect, test } from 'vitest';
import { changeTo, countCharacters, joinFile, sameFile, splitFile } from './line-endings.ts';

function open(file: string) {
  const { doc, lineEndings } = splitFile(file);
  let state = EditorState.create({ doc, extensions: [lineEndings, history({ newGroupDelay: 0 })] });
  const loaded = state;
  const target = () => ({
    state,
    dispatch(transaction: { state: EditorState }) {
      state = transaction.state;
    },
  });
  return {
    loaded,
    state: () => state,
    text: () => joinFile(state),
    change(...specs: TransactionSpec[]) {
      state = state.update(...specs).state;
    },
    undo: () => undo(target()),
    redo: () => redo(target()),
  };
}

test.each([
  ['Windows line endings', 'a\r\nb\r\n', 'a\r\nx\r\nb\r\n'],
  ['mixed line endings', 'a\r\nb\nc\r\nd\re', 'a\r\nx\r\nb\nc\r\nd\re'],
  ['no last newline', 'a\nb', 'a\nx\nb'],
  ['an old Mac', 'a\rb\r', 'a\rx\rb\r'],
  ['other separators', 'a\nb\u2028c\u0085\ufeff\v\f\n', 'a\nx\nb\u2028c\u0085\ufeff\v\f\n'],
  ['nothing but a line', 'a', 'a\nx'],
])('a file with %s changes where something is typed and nowhere else', (_, file, changed) => {
  const editor = open(file);
  expect(editor.text()).toBe(file);
  expect(countCharacters(editor.state())).toBe(file.length);
  editor.change({ changes: { from: 1, insert: editor.state().toText('\nx') } });
  expect(editor.text()).toBe(changed);
  expect(countCharacters(editor.state())).toBe(changed.length);
  expect(sameFile(editor.state(), editor.loaded)).toBe(false);
  editor.undo();
  expect(editor.text()).toBe(file);
  expect(sameFile(editor.state(), editor.loaded)).toBe(true);
});

test('random edits of random files can all be undone, done again and reverted', () => {
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 0x7fffffff;
    return seed % below;
  };
  const pick = <Item>(items: readonly Item[]) => items[random(items.length)] as Item;
  for (let round = 0; round < 300; round++) {
    const file = Array.from({ length: random(14) }, () => pick(['\n', '\r\n', '\r', 'ab', '\t'])).join('');
    const editor = open(file);
    const versions = [editor.text()];
    expect(versions).toEqual([file]);
    for (let edit = 0; edit < 8; edit++) {
      const { doc } = editor.state();
      const [one, other] = [random(doc.length + 1), random(doc.length + 1)];
      const insert = editor.state().toText(pick(['', 'x', '\n', 'p\nq']));
      if (random(6) === 0) editor.change(changeTo(file, editor.state()));
      else editor.change({ changes: { from: Math.min(one, other), to: Math.max(one, other), insert } });
      if (editor.text() !== versions.at(-1)) versions.push(editor.text());
    }
    const seen = new Set([editor.text()]);
    while (editor.undo()) seen.add(editor.text());
    expect(editor.text()).toBe(file);
    expect(sameFile(editor.state(), editor.loaded)).toBe(true);
    expect(seen).toEqual(new Set(versions));
    while (editor.redo());
    expect(editor.text()).toBe(versions.at(-1));
    editor.change(changeTo(file, editor.state()));
    expect(editor.text()).toBe(file);
    // The usual line ending may be another one by now.
    editor.change(changeTo(versions[1] ?? file, editor.state()));
    expect(editor.text()).toBe(versions[1] ?? file);
  }
});
