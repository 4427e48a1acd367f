import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { commandFailure, runScript } from '#modules/velmora-ssh/run-script.ts';

/** Containers get ten seconds to stop, or as long as they have asked for; images are large. */
const longestAction = 300_000;

/** The plain command of the user's own rights: what is listed with it can also be opened in his terminal. */
export async function runDocker(connection: Connection, script: string, args: string[]): Promise<string> {
  const { stdout, stderr, exitCode } = await runScript(connection, script, args, { timeout: longestAction });
  if (exitCode !== 0) throw commandFailure(stderr);
  return stdout;
}
