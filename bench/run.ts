// npm run bench [-- NAME ...]: each figure beside its yardstick. It wants a quiet machine; within 10 % of a bar passes.

import type { Row } from './row.ts';

const benches = {
  connection: () => import('./connection.ts'),
  terminal: () => import('./terminal.ts'),
  'first-screen': () => import('./first-screen.ts'),
  library: () => import('./library.ts'),
  highlight: () => import('./highlight.ts'),
  sftp: () => import('./sftp.ts'),
};

const tolerance = 0.1;

const chosen = process.argv.slice(2);
for (const [name, load] of Object.entries(benches)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  console.log(`\n${name}`);
  const { rows } = await load();
  for (const row of await rows()) console.log(lineOf(row));
}
process.exit();

function lineOf({ what, ours, yardstick, unit, bar, better }: Row): string {
  const ratio = ours / yardstick;
  const passes = better === 'higher' ? ratio >= bar * (1 - tolerance) : ratio <= bar * (1 + tolerance);
  const figures = `${format(ours)} ${unit}, yardstick ${format(yardstick)}`;
  return `  ${passes ? 'ok  ' : 'MISS'} ${what.padEnd(62)} ${figures.padEnd(34)} ${ratio.toFixed(2)} (bar ${bar})`;
}

function format(value: number): string {
  return value.toFixed(value < 10 ? 1 : 0);
}
