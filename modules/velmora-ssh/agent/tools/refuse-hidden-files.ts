import { holdsSecrets, isDelicate, isScript } from '#modules/velmora-ssh/agent/approval/delicate-paths.ts';
import type { TouchedFile } from '#modules/velmora-ssh/agent/approval/risk.ts';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { quoteForShell } from '#modules/velmora-ssh/quote-for-shell.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import { ToolFailure } from './tool.ts';

/**
 * A link, or a pattern, may lead from a harmless name to a secret or to a file that the system lives on. The rules
 * judge names, and so does the user: the model has to use the real one then.
 */
export async function refuseHiddenFiles(
  host: AgentHost,
  files: TouchedFile[],
  signal: AbortSignal,
): Promise<void> {
  if (!files.length) return;
  const looks = files.map(
    ({ path, folder, isWritten }) =>
      `(cd ${wordFor(folder)} && look ${isWritten ? 'w' : 'r'} ${wordFor(path)})`,
  );
  const { stdout, exitCode } = await host.use(signal, ({ connection }) =>
    runScript(connection, `${script}\n${looks.join('\n')}\nexit 0`),
  );
  if (exitCode)
    throw new ToolFailure("This server can't tell where links lead to. Read files with file_read.");
  const [home = '', ...found] = stdout.split('\n');
  for (const line of found) {
    const real = line.slice(1).replace(/^\/private(?=\/(etc|tmp|var)\/)/, '');
    const path = home !== '/' && real.startsWith(`${home}/`) ? `~${real.slice(home.length)}` : real;
    const isHidden = line.startsWith('r')
      ? holdsSecrets(path)
      : line.startsWith('?') || isDelicate(path) || isScript(path);
    if (path && isHidden) {
      throw new ToolFailure(
        `One of these names leads to ${real}. Use that path itself if you need it, so that the user sees it.`,
      );
    }
  }
}

/**
 * The home directory first, then each file after "r" or "w", or "?" where the way ends in a closed folder. Old tools
 * take one name at a time.
 */
const script = `[ "$(readlink -f /)" = / ] || exit 3
readlink -f ~
look() {
kind=$1; shift
{ readlink -f -- "$@" || for file do readlink -f -- "$file"; done; } 2>/dev/null | sed "s/^/$kind/"
for file do [ ! -L "$file" ] || readlink -f -- "$file" >/dev/null 2>&1 || printf '?%s\\n' "$(readlink -- "$file")"; done
}`;

/** Stands for the same files as it does in the command. */
const wordFor = (text: string): string =>
  text.replace(/^~(?=\/|$)|[\w/.*?[\]!^:-]+|[^\w/.*?[\]!^:-]+/g, (part, at: number) =>
    /^[\w/.*?[\]!^:-]+$/.test(part) || (part === '~' && at === 0) ? part : quoteForShell(part),
  );
