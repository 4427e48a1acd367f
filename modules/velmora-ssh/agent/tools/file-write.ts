/*
 * Replaces or creates a whole file in two steps. The first reads what is there, refuses content or
 * old files that are too long and old files with secrets, and works out the risk and what the user
 * sees. The second writes, handing on the state read before, or does nothing if the file already
 * holds the content.
 */
import { risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { shownLimit } from './clipped-text.ts';
import { riskOfChange } from './file-change.ts';
import { hideSecrets } from './hide-secrets.ts';
import type { HostTool } from './on-host.ts';
import { readToChange, textOf, writeOver } from './remote-file.ts';
import { ToolFailure } from './tool.ts';

const longestReplaced = 200_000;

export const fileWrite: HostTool = {
  name: 'file_write',
  description: `Writes a whole text file on the server, new or in place of an old one. At most ${shownLimit} characters; for changes in a file there is file_edit.`,
  parameters: {
    properties: { path: { type: 'string' }, content: { type: 'string' } },
    required: ['path', 'content'],
  },
  async prepare(input, { host, signal }) {
    const content = input.text('content');
    if (content.length > shownLimit) {
      throw new ToolFailure(
        `The content is longer than ${shownLimit} characters. Add the rest with file_edit.`,
      );
    }
    const before = await readToChange(host, input.text('path'), signal);
    // A missing file counts as empty text, while null means that the bytes are no text.
    const old = before.content ? textOf(before.content) : '';
    // To look for secrets in megabytes can hold up this process.
    if (old && old.length > longestReplaced)
      throw new ToolFailure(
        `${before.path} is too long to be replaced at once. Change it with file_edit, or delete it first if it shall go.`,
      );
    // Also where the content has them: it may be a guess, and this its answer.
    hideSecrets(old ?? '', () => {
      // Throwing from within the callback ends the preparation at the first secret found; the text
      // with secrets hidden is not used.
      throw new ToolFailure(
        `${before.path} holds secrets that are hidden from you and would be lost. Change it with file_edit, or delete it first if it shall go.`,
      );
    });
    // Both an empty and a missing file give "" here, so without the second check writing an empty
    // new file would pass for no change.
    const isSame = old === content && before.content !== null;
    // An old text of 25,000 characters may be replaced, but is over the 20,000 shown: the user
    // gets only its size in bytes, and the risk is grave whatever the path.
    const isKept = old !== null && old.length <= shownLimit;
    const originalContent = isKept ? old : `[${before.content?.length} bytes that don't fit here]`;
    return {
      arguments: { path: before.path, content },
      // What the chat doesn't keep would be gone for good.
      risk: isSame ? null : isKept ? riskOfChange(before, content) : risk('grave'),
      fileDiff: { originalContent, fileExisted: before.content !== null },
      async run(either) {
        if (isSame) return { output: `Nothing to change: ${before.path} holds exactly this.` };
        const more = await writeOver(host, before, content, either);
        return { output: `Written: ${before.path}${more}` };
      },
    };
  },
};
