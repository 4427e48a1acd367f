/*
 * Draws four fixed terminal lines with the given rules applied: each line is cut at its matches,
 * and the matched pieces are coloured.
 */
import {
  type CompiledTerminalKeywordHighlightRule,
  findTerminalKeywordHighlightMatches,
} from '#session/keyword-highlight/keyword-highlight-matches.ts';
import styles from './preview-lines.module.css';

const sampleLines = [
  '$ npm run build',
  'WARN retrying connection to api-gateway',
  'ERROR unable to reach 192.168.1.100',
  'deploy success: health check passed',
];

export const PreviewLines = ({ rules }: { rules: readonly CompiledTerminalKeywordHighlightRule[] }) => (
  <div className={styles.terminal}>
    {sampleLines.map((line) => (
      <div key={line}>{highlighted(line, rules)}</div>
    ))}
  </div>
);

function highlighted(line: string, rules: readonly CompiledTerminalKeywordHighlightRule[]) {
  const matches = findTerminalKeywordHighlightMatches(line, rules);
  // Where the previous match stopped. The cuts need matches in order and without overlap: one at 0
  // to 4 in 'WARN retrying' gives '', 'WARN' and, after the loop, ' retrying'.
  let end = 0;
  const parts = matches.flatMap((match) => {
    const before = line.slice(end, match.start);
    end = match.end;
    return [
      before,
      <span key={match.start} style={{ color: match.color }}>
        {line.slice(match.start, match.end)}
      </span>,
    ];
  });
  return [...parts, line.slice(end)];
}
