const alphabet = '23456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz';
const length = 16;
/** Higher bytes would make the first letters of the alphabet likelier than the others. */
const usableBytes = 256 - (256 % alphabet.length);

/** Identifies a new record on every device. */
export function createVelmoraId(): string {
  let id = '';
  while (id.length < length) {
    for (const byte of crypto.getRandomValues(new Uint8Array(2 * length))) {
      if (byte < usableBytes && id.length < length) id += alphabet[byte % alphabet.length];
    }
  }
  return id;
}
