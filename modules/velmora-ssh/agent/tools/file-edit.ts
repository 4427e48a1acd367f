import { shownLimit } from './clipped-text.ts';
import { riskOfChange, showChange, tooLarge } from './file-change.ts';
import { hideSecrets } from './hide-secrets.ts';
import type { HostTool } from './on-host.ts';
import { readToChange, textOf, writeOver } from './remote-file.ts';
import { ToolFailure } from './tool.ts';

/** Characters of the file times those of the old text: in "aaaa" each "aaba" is looked for letter by letter. */
const longestSearch = 2_000_000_000;
/** Of the old text. The user could not look through more. */
const mostPlaces = shownLimit;
/** In characters. Longer ones are no settings, and to look for secrets there could hold up this process. */
const longestWithSecrets = 200_000;
/** In characters, before and after. Comparing more line by line would hold up all sessions. */
const longestFile = 4 * 1024 * 1024;

export const fileEdit: HostTool = {
  name: 'file_edit',
  description:
    'Changes a text file on the server: puts newText in place of oldText, which has to stand there exactly once, with all its spaces and line breaks.',
  parameters: {
    properties: {
      path: { type: 'string' },
      oldText: { type: 'string' },
      newText: { type: 'string' },
      everywhere: { type: 'boolean', description: 'Replace it wherever it stands.' },
    },
    required: ['path', 'oldText', 'newText'],
  },
  async prepare(input, { host, signal }) {
    const [oldText, newText] = [input.text('oldText'), input.text('newText')];
    const isEverywhere = input.optionalText('everywhere') === 'true';
    const before = await readToChange(host, input.text('path'), signal);
    if (!before.content) throw new ToolFailure(`No such file: ${before.path}`);
    const old = textOf(before.content);
    if (old === null) throw new ToolFailure(`${before.path} is no text in UTF-8.`);
    if (old.length * oldText.length > longestSearch) throw new ToolFailure(tooLarge);
    const parts = old.split(oldText, mostPlaces + 2);
    // Whether a guess at a secret is right must tell nothing.
    if (!oldText || parts.length === 1 || isGuess(old, oldText, parts.length))
      throw new ToolFailure(
        'The old text does not stand in the file like this, or touches a secret. Change that with a command.',
      );
    if (parts.length > 2 && !isEverywhere)
      throw new ToolFailure(
        `The old text stands there ${parts.length - 1} times. Give more of what is around it.`,
      );
    if (parts.length > mostPlaces + 1) throw new ToolFailure(tooLarge);
    const length = old.length + (parts.length - 1) * (newText.length - oldText.length);
    if (Math.max(old.length, length) > longestFile)
      throw new ToolFailure('The file is, or would be, too long to be changed here. Use a command.');
    const changed = parts.join(newText);
    return {
      arguments: { path: before.path },
      risk: riskOfChange(before, changed),
      fileDiff: showChange(old, changed),
      edit: { oldText, newText, isEverywhere },
      async run(either) {
        const more = await writeOver(host, before, changed, either);
        return { output: `Changed: ${before.path}${more}` };
      },
    };
  },
};

/** The old text stands there, but touches a secret. */
const isGuess = (text: string, oldText: string, parts: number): boolean =>
  text.length <= longestWithSecrets && hideSecrets(text).split(oldText).length < parts;
