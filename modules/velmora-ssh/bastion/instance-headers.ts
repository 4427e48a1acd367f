import { validateHeaderName, validateHeaderValue } from 'node:http';
import { namedFailure } from '#contract/failure.ts';
import type { BastionAccess } from '#contract/ssh/bastion.ts';

/** What opens an instance's doors: its token, the login of a proxy in front of it, and the user's own headers. */
export function instanceHeaders(access: BastionAccess): Record<string, string> {
  const headers = new Map<string, string>();
  if (access.basicAuthEnabled) {
    const login = Buffer.from(`${access.basicAuthUsername}:${access.basicAuthPassword}`);
    headers.set('authorization', `Basic ${login.toString('base64')}`);
  }
  for (const { name, value } of access.customHeaders) headers.set(name.trim().toLowerCase(), value);

  if (!headers.has('authorization')) headers.set('authorization', `Bearer ${access.token}`);
  else headers.set('x-zorvane-token', access.token);

  for (const [name, value] of headers) check(name, value);
  return Object.fromEntries(headers);
}

/** These say where a request ends and what becomes of its connection. */
const framing =
  /^(connection|content-length|expect|keep-alive|te|trailer|transfer-encoding|upgrade|proxy-.*|sec-websocket-.*)$/;

function check(name: string, value: string): void {
  try {
    validateHeaderName(name);
    validateHeaderValue(name, value);
  } catch {
    // Names neither of them: what was pasted into the wrong field may be a secret.
    throw namedFailure('header_invalid');
  }
  if (framing.test(name)) throw namedFailure('header_reserved', { values: { name } });
}
