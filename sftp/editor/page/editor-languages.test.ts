import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { editorLanguages } from './editor-languages.ts';

test('a very long line holds nothing up', async () => {
  const language = await editorLanguages.cmake();
  const start = performance.now();
  EditorState.create({ doc: 'a'.repeat(500_000), extensions: [language] });
  // It took minutes.
  expect(performance.now() - start).toBeLessThan(10_000);
});
