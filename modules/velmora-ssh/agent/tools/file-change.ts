import type { ToolFileDiff } from '#contract/ssh/agent-tools.ts';
import { isDelicate } from '#modules/velmora-ssh/agent/approval/places.ts';
import { type Risk, risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import { shownLimit } from './clipped-text.ts';
import type { RemoteFile } from './remote-file.ts';
import { ToolFailure } from './tool.ts';

const linesAround = 3;
export const tooLarge = 'The change is too large to be looked through. Make it in smaller steps.';

/**
 * What the user sees of a change: all of it, or he can't approve it. Of a long file he gets the lines that differ,
 * with some around them.
 */
export function showChange(before: string, after: string): Required<ToolFileDiff> {
  const diff = { originalContent: before, modifiedContent: after, fileExisted: true };
  if (before.length <= shownLimit && after.length <= shownLimit) return diff;
  const [old, changed] = [before.split('\n'), after.split('\n')];
  const shorter = Math.min(old.length, changed.length);
  let start = 0;
  while (start < shorter && old[start] === changed[start]) start++;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === changed.at(-1 - end)) end++;
  const first = Math.max(0, start - linesAround);
  const part = (lines: string[]) => {
    const last = Math.min(lines.length, lines.length - end + linesAround);
    return `[from line ${first + 1}]\n${lines.slice(first, last).join('\n')}`;
  };
  const shown = { ...diff, originalContent: part(old), modifiedContent: part(changed) };
  if (shown.originalContent.length > shownLimit || shown.modifiedContent.length > shownLimit) {
    throw new ToolFailure(tooLarge);
  }
  return shown;
}

export const riskOfChange = ({ path, isProgram }: RemoteFile, content: string): Risk =>
  risk(isDelicate(path) || isProgram || content.startsWith('#!') ? 'grave' : 'unclear');
