import { posix } from 'node:path';
import { createFailure, failureWords } from '#contract/failure.ts';
import { newName } from './draft.ts';
import { fileFailure, refusal } from './file-failure.ts';
import type { Leftovers } from './noted-drafts.ts';
import { permissionDenied, StatusError } from './sftp-channel.ts';
import type { SFTPClient } from './sftp-client.ts';

/** Whether the server can copy a draft into another file, without a way through this machine. */
export const canCopyThere = async (sftp: SFTPClient, draft: string): Promise<boolean> =>
  // Some servers show other files over SFTP than to commands.
  sftp.copy !== null || succeeds(sftp, '[ -r "$1" ]', [draft]).catch(() => true);

/** A new file in its place would leave them with the old content. */
export const hasOtherNames = (sftp: SFTPClient, path: string): Promise<boolean> =>
  succeeds(sftp, 'set -- $(ls -ldn -- "$1") && [ "$2" -gt 1 ]', [path]).catch(() => true);

/**
 * Where SFTP can't copy. The folder is entered and the file held before it is looked at: a link that somebody puts there
 * leads nowhere. False: nothing is sure about the file's content.
 */
export const copyByCommand = (sftp: SFTPClient, draft: string, path: string): Promise<boolean> =>
  succeeds(
    sftp,
    `exec 4<"$1"; cd -P -- "$2" && [ "$(pwd -P)" = "$2" ] && [ -f "./$3" ] || exit
exec 3<>"./$3"; [ ! -L "./$3" ] && [ "./$3" -ef /dev/fd/3 ] && cat <&4 >&3`,
    [draft, posix.dirname(path), posix.basename(path)],
    longestWork,
  ).catch(() => false);

/**
 * Access lists and other attributes, which SFTP doesn't show. False where the server's "cp" can't, null when the server can't
 * be asked.
 */
export const takeAttributes = (sftp: SFTPClient, draft: string, path: string): Promise<boolean | null> =>
  succeeds(
    sftp,
    `cd -P -- "$1" && cp --attributes-only --preserve=all --no-preserve=ownership,timestamps,links -- "$3" "./$2"`,
    [posix.dirname(draft), posix.basename(draft), path],
  ).catch(() => null);

/**
 * Removes a folder with all that is in it. "rm" holds each folder while it empties it: a link that somebody puts in its place
 * leads nowhere. What is mounted there is no part of it. False: the server runs no commands, or shows other files to them.
 */
export async function removeByCommand(
  sftp: SFTPClient,
  folder: string,
  leftovers: Leftovers,
): Promise<boolean> {
  const [parent, name, proof] = [posix.dirname(folder), posix.basename(folder), newName()];
  const proofPath = posix.join(parent, proof);
  // Tidied up like a draft's own folder, here without a draft.
  const noted = posix.join(proofPath, proof);
  leftovers.note(noted);
  try {
    await sftp.makeDirectory(proofPath);
    const result = await sftp
      .run(removeFolder, [parent, proof, name, asMounted(folder)], longestWork)
      .catch(() => null);
    if (result?.exitCode === 0) return true;
    const isUntouched = await sftp.removeDirectory(proofPath).then(
      () => true,
      (error) => !(error instanceof StatusError) && Promise.reject(error),
    );
    if (isUntouched) return false;
    if (result?.exitCode === isMounted)
      throw createFailure(failureWords.diskMounted, { theirWords: result.stdout.trim() });
    const said = result?.stderr.trim().split('\n')[0] ?? 'It takes too long.';
    const [, at, reason] = /^rm: (?:can(?:no|')t remove )?'?\.\/(.+?)'?: ([^:]+)$/.exec(said) ?? [];
    throw at && reason ? refusal(posix.join(parent, at), reason) : refusal(folder, said);
  } catch (error) {
    // A full disk refuses new folders too, and the user may be about to clear it.
    if (!(error instanceof StatusError)) throw error;
    if (error.status === permissionDenied) throw fileFailure('EACCES', folder);
    return false;
  } finally {
    leftovers.leave(noted, sftp);
  }
}

const isMounted = 75;

const removeFolder = `cd -P -- "$1" && [ "$(pwd -P)" = "$1" ] && rmdir -- "./$2" || exit
{ cut -d ' ' -f 5 /proc/self/mountinfo 2>/dev/null || mount | sed 's/.* on \\(.*\\) (.*/\\1/'; } |
  while read -r place; do case $place in "$4"|"$4"/*) printf '%s\\n' "$place"; exit ${isMounted};; esac; done || exit
export LC_ALL=C.UTF-8 LANGUAGE= 2>/dev/null
exec rm -rf -- "./$3"`;

/** Linux writes some characters of a path as their numbers. */
const asMounted = (path: string): string =>
  path.replace(/[ \t\n\\]/g, (sign) => `\\${sign.charCodeAt(0).toString(8).padStart(3, '0')}`);

const longestWork = 10 * 60_000;

const succeeds = async (sftp: SFTPClient, ...[script, paths, timeout]: Parameters<SFTPClient['run']>) =>
  (await sftp.run(script, paths, timeout))?.exitCode === 0;
