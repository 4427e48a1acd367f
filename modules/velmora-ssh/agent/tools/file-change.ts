/*
 * Prepares a file's change for approval, as two texts to compare and as a risk. Short texts go in
 * whole; longer ones lose their common beginning and end but for a few lines, and what still
 * exceeds the limit is refused, not shortened.
 */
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
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  let line = 1;
  for (; start < shorter && before[start] === after[start]; start++) if (before[start] === '\n') line++;
  let end = 0;
  // Never reaches into the common beginning: from "aa" to "aaa" both letters already count there,
  // and counted twice they would make the slices overlap.
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  const above = before
    .slice(Math.max(0, start - shownLimit), start)
    .split('\n')
    .slice(-1 - linesAround);
  const below = after.slice(after.length - end).split('\n', 1 + linesAround);
  const part = (text: string) =>
    `[from line ${line + 1 - above.length}]\n${above.join('\n')}${text.slice(start, text.length - end)}${below.join('\n')}`;
  const shown = { ...diff, originalContent: part(before), modifiedContent: part(after) };
  if (shown.originalContent.length > shownLimit || shown.modifiedContent.length > shownLimit) {
    throw new ToolFailure(tooLarge);
  }
  return shown;
}

/**
 * A "#!" at the start of the new content is enough, wherever the file lies.
 */
export const riskOfChange = ({ path, isProgram }: RemoteFile, content: string): Risk =>
  risk(isDelicate(path) || isProgram || content.startsWith('#!') ? 'grave' : 'unclear');
