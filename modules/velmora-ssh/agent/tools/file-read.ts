import { quoteForShell } from '#contract/quote-for-shell.ts';
import { risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { shownLimit } from './clipped-text.ts';
import { prepareLook } from './looks.ts';
import type { HostTool } from './on-host.ts';
import { findFile, readFile, textOf } from './remote-file.ts';
import { ChangedMeanwhile, type Outcome, ToolFailure } from './tool.ts';

export const createFileRead = (timeoutSecs: number): HostTool => ({
  name: 'file_read',
  description:
    'Reads a text file on the server. Long files come in parts: the answer says from which line to go on.',
  parameters: {
    properties: {
      path: { type: 'string' },
      startLine: { type: 'integer', description: 'Counted from 1.' },
    },
    required: ['path'],
  },
  async prepare(input, context) {
    const { host, signal } = context;
    const wished = Math.trunc(Number(input.optionalText('startLine'))) || 1;
    const startLine = Math.min(Math.max(1, wished), Number.MAX_SAFE_INTEGER);
    const asked = input.text('path');
    const file = pathForShell(asked);
    const part = `tail -n +${startLine} -- ${file} | head -c ${longestPart}`;
    const look = `head -c 0 -- ${file} && ${part} | wc -lc && ${part}`;
    const { finish } = await prepareLook(look, timeoutSecs * 1000, context);
    const path = finish ? asked : await findFile(host, asked, signal);
    return {
      arguments: { path, ...(startLine > 1 && { startLine }) },
      risk: risk(finish ? 'reads' : 'unclear'),
      async run(either) {
        if (finish) {
          const { output, exitCode, isRunning } = await finish();
          // What has come by then would pass for all that the file holds.
          if (isRunning)
            throw new ToolFailure(`${path} was not read within ${timeoutSecs} seconds. Try it again.`);
          if (exitCode) return { output, exitCode };
          // Its server has counted them: a letter may be cut, and what is hidden by now has another length.
          const [counted = '', lines, bytes] = /^\s*(\d+)\s+(\d+)\n/.exec(output) ?? [];
          const text = output.slice(counted.length);
          return showPart(
            { text, lines: Number(lines), isCut: Number(bytes) >= longestPart },
            startLine,
            path,
          );
        }
        const { path: now, content } = await readFile(host, path, either);
        if (now !== path) throw new ChangedMeanwhile();
        if (!content) throw new ToolFailure(`No such file: ${path}`);
        const text = textOf(content);
        if (text === null) throw new ToolFailure(`${path} is no text: ${content.length} bytes.`);
        const rest = fromLine(text, startLine);
        const shown = rest.slice(0, longestPart);
        const lines = shown.split('\n').length - 1;
        return showPart({ text: shown, lines, isCut: rest.length > longestPart }, startLine, path);
      },
    };
  },
});

/** In bytes. */
const longestPart = shownLimit - 200;

const pathForShell = (path: string): string =>
  /^~(\/|$)/.test(path) ? `~/${quoteForShell(path.slice(2))}` : quoteForShell(path);

/** Line by line, as a file can have millions: a list of them would hold up all sessions. */
function fromLine(text: string, startLine: number): string {
  let start = 0;
  for (let line = 1; line < startLine && start < text.length; line++) {
    const end = text.indexOf('\n', start);
    start = end < 0 ? text.length : end + 1;
  }
  return text.slice(start);
}

interface Part {
  text: string;
  /** How many of them are whole in the file. */
  lines: number;
  isCut: boolean;
}

/** Some bytes of a log may be no letters, but most are. */
const isText = (text: string): boolean => text.split('\ufffd').length <= 1 + text.length / 10;

/** Whole lines, and where to go on. */
function showPart({ text, lines, isCut }: Part, startLine: number, path: string): Outcome {
  if (!isText(text)) throw new ToolFailure(`${path} is no text.`);
  if (!isCut) return { output: text };
  if (!lines)
    return { output: `${text}\n[Line ${startLine} is longer. Go on with startLine ${startLine + 1}.]` };
  const whole = text.slice(0, text.lastIndexOf('\n') + 1);
  return { output: `${whole}[Go on with startLine ${startLine + lines}.]` };
}
