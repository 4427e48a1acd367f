/*
 * Measures how fast terminal output passes through keyword highlighting. Each sample is cut into
 * pieces as a terminal would get them and read over and over until enough characters have gone
 * through. The middle speed of several rounds is set against a fixed yardstick.
 */
import {
  createTerminalKeywordHighlightOutputState,
  decorateTerminalOutput,
} from '#session/keyword-highlight/decorate-terminal-output.ts';
import { compileTerminalKeywordHighlightRules } from '#session/keyword-highlight/keyword-highlight-matches.ts';
import recorded from '#session/keyword-highlight/recorded-output.json' with { type: 'json' };

const megabytes = 32;
/** What the terminal is given at once. */
const pieceLength = 32_768;
const rounds = 5;

const usualRules = [
  '\\b(error|fail(ed|ure)?|fatal)\\b',
  '\\bwarn(ing)?\\b',
  '\\b(?:\\d{1,3}\\.){3}\\d{1,3}\\b',
];

/** Painting keywords in output, in characters: a log without any colour, and a colourful mixture of programs. */
export async function rows() {
  const log = Array.from({ length: 2000 }, (_, line) =>
    line % 20 === 0
      ? `2026-03-01 10:00:09 ERROR connection to 10.20.30.${line % 256} failed: timed out\r\n`
      : `2026-03-01 10:00:${(line % 60) + 10} INFO request ${line * 7919} served from cache in ${line % 97} ms\r\n`,
  ).join('');
  return [
    row('Highlighting a log, three rules', log, usualRules, 40),
    row('Highlighting colourful output, three rules', recorded.join('').repeat(50), usualRules, 40),
    row('Output with highlighting off', log, [], 400),
  ];
}

function row(what: string, sample: string, patterns: string[], yardstick: number) {
  const rules = compileTerminalKeywordHighlightRules({
    enabled: patterns.length > 0,
    rules: patterns.map((pattern) => ({ enabled: true, pattern, color: '#f00', note: '' })),
  });
  const speeds = Array.from({ length: rounds }, () => {
    // New for each round, but kept from piece to piece, since a cut can fall in the middle of a
    // line.
    const state = createTerminalKeywordHighlightOutputState();
    let read = 0;
    const start = performance.now();
    while (read < megabytes * 1e6) {
      for (let at = 0; at < sample.length; at += pieceLength) {
        decorateTerminalOutput(sample.slice(at, at + pieceLength), rules, state);
      }
      read += sample.length;
    }
    // Characters by thousands and milliseconds give millions a second: 32,000,000 in 400 ms are
    // 80. The sample is always read to its end, so the real count is used.
    return read / 1e3 / (performance.now() - start);
  }).sort((first, second) => first - second);
  // Five sorted speeds have their middle at index 2.
  return {
    what,
    ours: speeds[rounds >> 1] as number,
    yardstick,
    unit: 'MB/s',
    bar: 1,
    better: 'higher' as const,
  };
}
