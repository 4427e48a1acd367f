import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';

/** The browser of the tests, benches and pictures, the one that `./test` has found or installed. */
export function findChromium(): string {
  const setup = fileURLToPath(new URL('../scripts/setup.sh', import.meta.url));
  return execFileSync('sh', ['-c', '. "$0" && find_chromium', setup], { encoding: 'utf8' }).trim();
}
