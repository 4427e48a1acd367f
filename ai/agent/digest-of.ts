import type { AIGlobalHost } from '#contract/ssh/agent.ts';

let digestKey: Promise<CryptoKey> | null = null;

/** Tells whether logins have changed without keeping them. The key is made anew by each process and page, and never leaves it. */
export async function digestOf(hosts: readonly AIGlobalHost[]): Promise<string> {
  digestKey ??= crypto.subtle.generateKey({ name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  const bytes = new TextEncoder().encode(JSON.stringify(hosts));
  return String(new Uint8Array(await crypto.subtle.sign('HMAC', await digestKey, bytes)));
}
