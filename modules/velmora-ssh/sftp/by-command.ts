import { posix } from 'node:path';
import type { SFTPClient } from './sftp-client.ts';

/** Whether the server can copy a draft into another file, without a way through this machine. */
export const canCopyThere = async (sftp: SFTPClient, draft: string): Promise<boolean> =>
  // Some servers show other files over SFTP than to commands.
  sftp.copy !== null || sftp.run('[ -r "$1" ]', [draft]);

/**
 * Where SFTP can't copy. The folder is entered and the file held before it is looked at: a link that somebody puts there
 * leads nowhere. False: nothing is sure about the file's content.
 */
export const copyByCommand = (sftp: SFTPClient, draft: string, path: string): Promise<boolean> =>
  sftp.run(
    `exec 4<"$1"; cd -P -- "$2" && [ "$(pwd -P)" = "$2" ] && [ -f "./$3" ] || exit
exec 3<>"./$3"; [ ! -L "./$3" ] && [ "./$3" -ef /dev/fd/3 ] && cat <&4 >&3`,
    [draft, posix.dirname(path), posix.basename(path)],
    longestCopy,
  );

const longestCopy = 10 * 60_000;

/** Access lists and other attributes, which SFTP doesn't show. False where the server's "cp" can't. */
export const takeAttributes = (sftp: SFTPClient, draft: string, path: string): Promise<boolean> =>
  sftp.run(
    `cd -P -- "$1" && cp --attributes-only --preserve=all --no-preserve=ownership,timestamps,links -- "$3" "./$2"`,
    [posix.dirname(draft), posix.basename(draft), path],
  );
