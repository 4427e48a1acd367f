// npm run bench [-- NAME ...]: each figure beside its yardstick. It wants a quiet machine; within 10 % of a bar passes.

import { spawnSync } from 'node:child_process';
import type { Row } from './row.ts';

const benches = {
  connection: () => import('./connection.ts'),
  terminal: () => import('./terminal.ts'),
  'many-terminals': () => import('./many-terminals.ts'),
  'phone-line': () => import('./phone-line.ts'),
  'first-screen': () => import('./first-screen.ts'),
  library: () => import('./library.ts'),
  highlight: () => import('./highlight.ts'),
  sftp: () => import('./sftp.ts'),
  sync: () => import('./sync.ts'),
  assistant: () => import('./assistant.ts'),
  chat: () => import('./chat.ts'),
  tools: () => import('./tools.ts'),
};

const tolerance = 0.1;

const chosen = process.argv.slice(2);
const [name] = chosen;
if (chosen.length === 1 && name && name in benches) {
  console.log(`\n${name}`);
  const { rows } = await benches[name as keyof typeof benches]();
  for (const row of await rows()) console.log(lineOf(row));
  process.exit();
}
// Each in a process of its own, since the app's logic holds one library for its whole run.
for (const each of chosen.length > 0 ? chosen : Object.keys(benches)) {
  if (!(each in benches))
    throw new Error(`There is no bench "${each}", only ${Object.keys(benches).join(', ')}.`);
  const options = ['--disable-warning=ExperimentalWarning', import.meta.filename, each];
  if (spawnSync(process.execPath, options, { stdio: 'inherit' }).status !== 0) process.exitCode = 1;
}

function lineOf({ what, ours, yardstick, unit, bar, better }: Row): string {
  const ratio = ours / yardstick;
  const passes = better === 'higher' ? ratio >= bar * (1 - tolerance) : ratio <= bar * (1 + tolerance);
  const figures = `${format(ours)} ${unit}, yardstick ${format(yardstick)}`;
  return `  ${passes ? 'ok  ' : 'MISS'} ${what.padEnd(62)} ${figures.padEnd(34)} ${ratio.toFixed(2)} (bar ${bar})`;
}

function format(value: number): string {
  return value.toFixed(value < 10 ? 1 : 0);
}
