import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { readJSONFile, writeJSONFile } from '#host/files/json-file.ts';
import { clearing } from './leftovers.ts';
import type { OwnAddress } from './own-address.ts';

/**
 * In Firefox all ports of a name share a process and their cookies, so the app lives at a name that no page of others can
 * guess. It stays the same with the library. Browsers take all names below "localhost" for this machine.
 */
export async function readHiddenName(dataFolder: string): Promise<string> {
  const file = join(dataFolder, 'hidden-name.json');
  const kept = await readJSONFile<string>(file);
  if (kept) return kept;
  const name = `${randomBytes(8).toString('hex')}.localhost`;
  await writeJSONFile(file, name);
  return name;
}

/** How large letters are on a screen is kept in its browser only. Pages of other ports can have left any cookie there. */
const isLettering = (text: string): boolean => /^velmora-(?:font-size|line-height)=[\d.]{1,20}$/.test(text);

/** Where the app lives, with the lettering that was chosen where the browser comes from. Nothing else stays there. */
export function leadHome(
  home: string,
  { pathname }: URL,
  { port }: OwnAddress,
  request: IncomingMessage,
  response: ServerResponse,
): void {
  const chosen = request.headers.cookie?.split('; ').filter(isLettering).join('&');
  const location = `http://${home}:${port}${pathname}${chosen ? `?${chosen}` : ''}`;
  response.writeHead(303, { ...clearing(request), location }).end();
}

/** Keeps what was brought along, unless something else has been chosen here. */
export function settleIn(
  { pathname, search }: URL,
  { headers }: IncomingMessage,
  response: ServerResponse,
): void {
  const cookies = search
    .slice(1)
    .split('&')
    .filter((each) => isLettering(each) && !headers.cookie?.includes(each.replace(/=.*/, '=')))
    .map((cookie) => `${cookie}; Path=/; SameSite=Lax; Max-Age=31536000`);
  response.writeHead(303, { location: pathname, 'set-cookie': cookies }).end();
}
