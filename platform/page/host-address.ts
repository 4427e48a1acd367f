import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { hostAddress } from '#contract/host-addresses.ts';
import { fileKeyText, type PageMark } from '#contract/login-proof.ts';

let fileKey = new Uint8Array();
let browser = '';

/** Before the first address of a file is asked for, and for each run of the host. */
export async function prepareFileAddresses(key: CryptoKey, mark: PageMark): Promise<void> {
  browser = mark.browser;
  fileKey = new Uint8Array(await crypto.subtle.sign('HMAC', key, utf8ToBytes(fileKeyText(mark))));
}

export function fileAddress(uri: string): string {
  const url = new URL(hostAddress.file, location.origin);
  const signature = bytesToHex(hmac(sha256, fileKey, utf8ToBytes(uri)));
  url.search = String(new URLSearchParams({ uri, browser, signature }));
  return url.href;
}
