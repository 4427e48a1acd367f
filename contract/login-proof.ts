// How page and host show each other that they hold the login's key, without sending it. Each signs what is new to the
// other, so what was overheard is worth nothing. Signatures are HMAC-SHA256, and travel in hex.

/** What the host writes into its own page, and no other program or script of this address knows. */
export interface PageMark {
  /** Names the run of the host. No secret. A page that goes on with the next run takes over its name. */
  run: string;
  /** Names this browser's login. No secret. */
  browser: string;
  secret: string;
  /** Changes with what the page is made of. A host that has another page sends this one away. */
  build: string;
}

/** The `<meta>` element that holds it, in this order, with dots between. */
export const markName = 'velmora-page';
/** A browser's new key in hex, only in the page that a one-time code has opened. */
export const keyName = 'velmora-key';

/** The host's first message on the link. */
export interface HostProof {
  /** The name of its run, a dot, and what is new each time. */
  nonce: string;
  signature: string;
}

/** The page's answer, ahead of its `Hello`. */
export interface PageProof {
  signature: string;
}

export const proofText = (
  side: 'host' | 'page',
  pageNonce: string,
  hostNonce: string,
  mark: Pick<PageMark, 'run' | 'secret'>,
) => JSON.stringify([side, pageNonce, hostNonce, mark.run, mark.secret]);

/** What a browser keeps in IndexedDB. Older ones hold the key alone. */
export interface StoredLogin {
  browser: string;
  key: CryptoKey;
}

/** Its place there: the only store. */
export const loginStore = { database: 'velmora-login', store: 'keys', entry: keyName };

/** Signed by a browser that comes back after a restart of the host. */
export const comeBackText = (question: string): string => JSON.stringify(['come back', question]);

/** Signed with the login's key, it is the key that signs the addresses of files. */
export const fileKeyText = (mark: Pick<PageMark, 'run' | 'secret'>): string =>
  JSON.stringify(['files', mark.run, mark.secret]);
