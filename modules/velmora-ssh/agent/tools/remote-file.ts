import { isUtf8 } from 'node:buffer';
import { isDeepStrictEqual } from 'node:util';
import { isElsewhere, isSpecial, longestPath } from '#modules/velmora-ssh/agent/approval/places.ts';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { isLink } from '#modules/velmora-ssh/sftp/attributes.ts';
import { newContent, readContent } from '#modules/velmora-ssh/sftp/file-content.ts';
import { explained } from '#modules/velmora-ssh/sftp/file-failure.ts';
import { replaceFile } from '#modules/velmora-ssh/sftp/replace-file.ts';
import { ChangedMeanwhile, ToolFailure } from './tool.ts';

/** A file as it was when the step was prepared. */
export interface RemoteFile {
  /** Where it really lies: a link must not hide from the user what he approves. */
  path: string;
  /** Null when there is none yet. */
  content: Buffer | null;
  /** Somebody may execute it. */
  isProgram: boolean;
}

/** Where a path really leads to. */
export async function findFile(host: AgentHost, asked: string, signal: AbortSignal): Promise<string> {
  if (host.isRestricted)
    throw new ToolFailure('This host gives no access to files. Use its shell with shell_io.');
  // Nobody sees a blank at its end.
  if (!asked || asked.trim() !== asked || asked.includes('\0') || asked.length > longestPath)
    throw new ToolFailure('This is no path.');
  // To ask for the real path is to look there.
  if (isElsewhere('~', asked))
    throw new ToolFailure('This path leads to another machine. Use a command for it.');
  const path = await host.use(signal, async ({ files }) => {
    const sftp = await files.browse();
    return explained(sftp, asked, sftp.realPath(asked.replace(/^~(?=\/|$)/, '.')));
  });
  // A change is prepared by reading, which would already do something there.
  if (isSpecial(path)) throw new ToolFailure(`${path} is no plain file. Use a command.`);
  return path;
}

export async function readFile(host: AgentHost, asked: string, signal: AbortSignal): Promise<RemoteFile> {
  const path = await findFile(host, asked, signal);
  return host.use(signal, async ({ files }) => {
    const sftp = await files.browse();
    const found = await explained(sftp, path, sftp.lstat(path)).catch((error) => {
      if (error.code !== 'ENOENT') throw error;
      return null;
    });
    // Some servers give back a link whose target is missing.
    if (found && isLink(found)) throw new ToolFailure(`The link ${path} leads nowhere.`);
    const isProgram = ((found?.mode ?? 0) & 0o111) !== 0;
    return { path, content: found && (await readContent(sftp, path, found)), isProgram };
  });
}

const openToAll = /^(?:\/private)?(?:\/var)?\/tmp\/|^\/dev\/shm\//;

/** There others may have made the file, or a folder on the way, before the assistant does, to change what it then runs. */
async function isOfStranger(host: AgentHost, path: string, signal: AbortSignal): Promise<boolean> {
  if (!openToAll.test(path)) return false;
  const places = path.split('/').map((_, at, names) => names.slice(0, at + 1).join('/'));
  return host.use(signal, async ({ files }) => {
    const sftp = await files.browse();
    const [home, ...found] = await Promise.all(
      ['.', ...places].map((each) => sftp.lstat(each).catch(() => null)),
    );
    return found.some((each) => each?.uid && each.uid !== home?.uid);
  });
}

/** That have changed nothing, in one chat. */
const mostTries = 12;
const tries = new WeakMap<AgentHost, Map<string, number>>();

/** Macs find a file by its name in any case, and snapshots of a disk have it in many folders. */
function countTry(host: AgentHost, path: string, by: 1 | -1): number {
  const name = path.replace(/.*\//s, '').normalize('NFKC').toUpperCase();
  const counts = tries.get(host) ?? new Map<string, number>();
  const count = (counts.get(name) ?? 0) + by;
  tries.set(host, counts.set(name, count));
  return count;
}

/**
 * Whether a change fits tells something of the file before anybody is asked: with enough tries, letter by letter, all
 * that it holds.
 */
export async function readToChange(host: AgentHost, asked: string, signal: AbortSignal): Promise<RemoteFile> {
  const file = await readFile(host, asked, signal);
  if (await isOfStranger(host, file.path, signal))
    throw new ToolFailure(`${file.path} belongs to somebody else, who could change it. Take another name.`);
  if (countTry(host, file.path, 1) > mostTries)
    throw new ToolFailure(`${mostTries} tries have not changed ${file.path}. Ask the user what to do.`);
  return file;
}

/** Writes over exactly the file that the user has seen. Gives what else there is to say. */
export function writeOver(
  host: AgentHost,
  before: RemoteFile,
  content: string,
  signal: AbortSignal,
): Promise<string> {
  return host.use(signal, async ({ files }) => {
    if (!isDeepStrictEqual(await readFile(host, before.path, signal), before)) throw new ChangedMeanwhile();
    const sftp = await files.browse();
    const edit = newContent(sftp, Buffer.from(content));
    const isSameFile = await replaceFile(sftp, before.path, files.leftovers, {
      ...edit,
      ...(openToAll.test(before.path) && { attributes: { mode: 0o600 } }),
      async write(file) {
        await edit.write(file);
        // It hasn't taken the place of the old one yet.
        signal.throwIfAborted();
      },
    });
    // The others still count: a reviewer may let a harmless change pass again and again.
    countTry(host, before.path, -1);
    return isSameFile
      ? ''
      : '\nIt is a new file now, without an access list and other names that the old one may have had.';
  });
}

/** Null for what is no text in UTF-8. */
export const textOf = (content: Buffer): string | null =>
  isUtf8(content) && !content.includes(0) ? content.toString() : null;
