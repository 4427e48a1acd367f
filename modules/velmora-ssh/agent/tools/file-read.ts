import { isOpen } from '#modules/velmora-ssh/agent/approval/places.ts';
import { risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { shownLimit } from './clipped-text.ts';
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
      return {
        arguments: { ...hostArguments(input, host), path, ...(startLine > 1 && { startLine }) },
        host,
        risk: risk(isOpen(path) ? 'reads' : 'unclear'),
        async run(either) {
          const { path: now, content } = await readFile(host, path, either);
          if (now !== path) throw new ChangedMeanwhile();
          if (!content) throw new ToolFailure(`No such file: ${path}`);
          const text = textOf(content);
          if (text === null) throw new ToolFailure(`${path} is no text: ${content.length} bytes.`);
          return part(text, startLine);
        },
      };
    },
  };
}

function part(text: string, startLine: number): Outcome {
  const lines = text.split('\n');
  let output = '';
  for (let at = startLine - 1; at < lines.length; at++) {
    const line = lines[at] ?? '';
    const isLast = at === lines.length - 1;
    if (output.length + line.length < shownLimit - 200) output += isLast ? line : `${line}\n`;
    else if (output) return { output: `${output}[Go on with startLine ${at + 1} of ${lines.length}.]` };
    else
      return {
        output: `${line.slice(0, shownLimit - 200)}\n[Line ${at + 1} is longer. Go on with startLine ${at + 2}.]`,
      };
  }
  return { output };
}
