import type { AsyncEntry } from '@napi-rs/keyring';

const service = 'Velmora';

/** Rejects where there is no keyring, and while it is locked. Null: it holds no such entry. */
export async function readFromKeyring(account: string): Promise<string | null> {
  return (await entry(account)).getPassword();
}

export async function writeToKeyring(account: string, password: string): Promise<void> {
  await (await entry(account)).setPassword(password);
}

async function entry(account: string): Promise<AsyncEntry> {
  if (process.env.VELMORA_KEYRING === '0') throw new Error('The system keyring is switched off.');
  // Some systems have no binary of it, so loading it may throw.
  const keyring = await import('@napi-rs/keyring');
  // The other store of Linux, in the kernel, forgets everything at the next start of the machine.
  return new keyring.AsyncEntry(service, account, { linux: { store: 'secret-service' } });
}
