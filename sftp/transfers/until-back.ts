import { failureWords } from '#contract/failure.ts';
import { platform } from '#platform/platform.ts';

/**
 * Another window has taken Velmora over, or the host was restarted: resolves to true once this one has it back. To false
 * for any other failure.
 */
export async function untilBack(error: unknown): Promise<boolean> {
  if ((error as Error).message !== failureWords.connectionClosed) return false;
  const { files } = platform();
  const isAway = () =>
    files.inspect(files.cacheDirectory).then(
      () => false,
      () => true,
    );
  while (await isAway()) await new Promise((resolve) => setTimeout(resolve, 1000));
  return true;
}
