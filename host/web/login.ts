import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { readJSONFile, writeJSONFile } from '#host/files/json-file.ts';
import { sameText } from './same-text.ts';

/**
 * What a browser shows once it has been let in. Two secrets, because a browser sends the cookie to every other
 * program that listens on this machine too, but keeps the page's key to this address.
 */
export interface Login {
  readonly pageKey: string;
  hasCookie(cookies: string | undefined, port: string): boolean;
  hasKey(key: string | null): boolean;
  /** A `Set-Cookie` header. Browsers share cookies between all ports of a machine, so the name tells them apart. */
  cookieFor(port: string): string;
}

/** The longest that browsers allow; each visit begins it anew. */
const cookieSeconds = 400 * 24 * 3600;

/** Outlives the host. Deleting its file shuts every browser out. */
export async function openLogin(dataFolder: string): Promise<Login> {
  const file = join(dataFolder, 'login.json');
  let secrets = await readJSONFile<{ cookie: string; pageKey: string }>(file);
  if (!secrets?.cookie || !secrets.pageKey) {
    secrets = { cookie: newSecret(), pageKey: newSecret() };
    await writeJSONFile(file, secrets);
  }
  const { cookie, pageKey } = secrets;
  return {
    pageKey,
    hasCookie: (cookies = '', port) =>
      cookies.split('; ').some((pair) => sameText(pair, `${cookieName(port)}=${cookie}`)),
    hasKey: (key) => sameText(key ?? '', pageKey),
    cookieFor: (port) =>
      `${cookieName(port)}=${cookie}; Path=/; Max-Age=${cookieSeconds}; HttpOnly; SameSite=Strict`,
  };
}

const newSecret = (): string => randomBytes(32).toString('base64url');

const cookieName = (port: string): string => `velmora-${port}`;
