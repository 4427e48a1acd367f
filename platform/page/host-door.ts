import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { hostAddress } from '#contract/host-addresses.ts';
import { type HostProof, type PageMark, type PageProof, proofText } from '#contract/login-proof.ts';
import type { HostDoor } from '#platform/link/connect-to-host.ts';
import { keepWorkersOut } from './foreign-workers.ts';
import { prepareFileAddresses } from './host-address.ts';

/** The way to a host that knows the key, and lets in only who knows it. */
export const createHostDoor = (loginKey: Promise<CryptoKey | null>, mark: PageMark): HostDoor => ({
  get url() {
    const url = new URL(hostAddress.link, location.origin);
    url.protocol = location.protocol.replace('http', 'ws');
    url.search = String(
      new URLSearchParams({
        run: mark.run,
        browser: mark.browser,
        build: mark.build,
        nonce: crypto.randomUUID(),
      }),
    );
    return url.href;
  },
  async enter(socket) {
    const message = firstMessage(socket);
    const key = await loginKey;
    if (!key) return 'stranger';
    const { nonce, signature } = JSON.parse(await message) as HostProof;
    const pageNonce = new URL(socket.url).searchParams.get('nonce') ?? '';
    const textOf = (side: 'host' | 'page') => utf8ToBytes(proofText(side, pageNonce, nonce, mark));
    if (!(await crypto.subtle.verify('HMAC', key, hexToBytes(signature), textOf('host')))) return 'stranger';
    const own = await crypto.subtle.sign('HMAC', key, textOf('page'));
    const [run = ''] = nonce.split('.');
    if (run !== mark.run && !(await keepWorkersOut())) return 'outdated';
    mark.run = run;
    await prepareFileAddresses(key, mark);
    const proof: PageProof = { signature: bytesToHex(new Uint8Array(own)) };
    socket.send(JSON.stringify(proof));
    return 'in';
  },
});

const firstMessage = (socket: WebSocket): Promise<string> =>
  new Promise((resolve) =>
    socket.addEventListener('message', ({ data }) => resolve(String(data)), { once: true }),
  );
