import { isOpen } from '#modules/velmora-ssh/agent/approval/places.ts';
import { risk, type TouchedFile } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { shownLimit } from './clipped-text.ts';
import { findChangedFolder, findHiddenFile, folderChanged } from './hidden-files.ts';
import { hostArguments, hostParameters, ofHost } from './host-arguments.ts';
import { findFile, readFile, textOf } from './remote-file.ts';
import { ChangedMeanwhile, type Outcome, type Tool, ToolFailure } from './tool.ts';

export function createFileRead(isGlobal: boolean): Tool {
  return {
    name: 'file_read',
    description:
      'Reads a text file on the server. Long files come in parts: the answer says from which line to go on.',
    parameters: {
      type: 'object',
      properties: {
        ...hostParameters(isGlobal),
        path: { type: 'string' },
        startLine: { type: 'integer', description: 'Counted from 1.' },
      },
      required: [...(isGlobal ? ['hostId'] : []), 'path'],
    },
    async prepare(input, { hosts, signal }) {
      const host = hosts.find(ofHost(input));
      const startLine = Math.max(1, Math.trunc(input.number('startLine') ?? 1));
      const path = await findFile(host, input.text('path'), signal);
      const file: TouchedFile = { path, isPattern: false, folder: '~', use: 'shown', isAsRoot: false };
      // Some servers give the path back with links in it, and some run no commands: there nothing tells which file it is.
      const runsUnasked =
        isOpen(path) && (await findHiddenFile(host, [file], signal).catch(() => path)) === null;
      return {
        arguments: { ...hostArguments(input, host), path, ...(startLine > 1 && { startLine }) },
        host,
        risk: risk(runsUnasked ? 'reads' : 'unclear'),
        async run(either) {
          const start = performance.now();
          const { path: now, content } = await readFile(host, path, either);
          if (now !== path) throw new ChangedMeanwhile();
          if (!content) throw new ToolFailure(`No such file: ${path}`);
          const changed =
            runsUnasked && (await findChangedFolder(host, [file], either, start).catch(() => path));
          if (changed) throw folderChanged(changed);
          const text = textOf(content);
          if (text === null) throw new ToolFailure(`${path} is no text: ${content.length} bytes.`);
          return part(text, startLine);
        },
      };
    },
  };
}

/** Line by line, as a file can have millions: a list of them would hold up all sessions. */
function part(text: string, startLine: number): Outcome {
  let line = 1;
  let start = 0;
  const next = () => {
    const end = text.indexOf('\n', start);
    return end < 0 ? text.length + 1 : end + 1;
  };
  for (; line < startLine && start <= text.length; line++) start = next();
  const first = start;
  for (; start <= text.length; line++) {
    const end = next();
    if (end - first > shownLimit - 200) {
      const output = text.slice(first, start);
      if (output) return { output: `${output}[Go on with startLine ${line} of ${countLines(text)}.]` };
      return {
        output: `${text.slice(first, first + shownLimit - 200)}\n[Line ${line} is longer. Go on with startLine ${line + 1}.]`,
      };
    }
    start = end;
  }
  return { output: text.slice(first) };
}

function countLines(text: string): number {
  let count = 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++;
  return count;
}
