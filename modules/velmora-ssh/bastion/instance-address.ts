import { namedFailure } from '#contract/failure.ts';
/** The address of a path on an instance, whose own address may have a path, too. */
export function instanceAddress(baseUrl: string, path: string): URL {
  const base = URL.parse(baseUrl);
  if (!base || !/^https?:$/.test(base.protocol)) throw namedFailure('address_incomplete');
  if (base.username || base.password) {
    throw namedFailure('address_with_login');
  }
  // Anything else could continue the host's name and lead elsewhere.
  if (!path.startsWith('/')) throw new Error('The path of a request must begin with "/".');
  return new URL(baseUrl.trim().replace(/\/+$/, '') + path);
}

export function serverOf({ protocol, hostname, port }: URL): { host: string; port: number } {
  return { host: hostname, port: Number(port) || (protocol === 'https:' ? 443 : 80) };
}
