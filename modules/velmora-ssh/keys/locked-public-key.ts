/** OpenSSH and PuTTY leave the public key readable beside the encrypted private one. Null for any other text. */
export function readLockedPublicKey(text: string): Buffer | null {
  return readOpenSSH(text) ?? readPuTTY(text);
}

const openSSHMark = 'openssh-key-v1\0';

/** PROTOCOL.key in OpenSSH's sources. */
function readOpenSSH(text: string): Buffer | null {
  const body = /^\s*-----BEGIN OPENSSH PRIVATE KEY-----([\s\S]+)-----END/.exec(text)?.[1];
  const bytes = Buffer.from(body ?? '', 'base64');
  if (!bytes.subarray(0, openSSHMark.length).equals(Buffer.from(openSSHMark))) return null;
  let rest = bytes.subarray(openSSHMark.length);
  const next = () => {
    const field = firstField(rest);
    rest = rest.subarray(4 + field.length);
    return field;
  };
  try {
    const cipher = next().toString();
    next(); // name of the passphrase hashing
    next(); // its options
    rest = rest.subarray(4); // number of keys
    return cipher === 'none' ? null : next();
  } catch {
    // The key form asks while the key is still being typed.
    return null;
  }
}

function readPuTTY(text: string): Buffer | null {
  const [open = '', locked] = text.split('Private-Lines', 2);
  if (!/^\s*PuTTY-User-Key-File-2:/.test(text) || locked === undefined) return null;
  const cipher = /Encryption: (\S+)/.exec(open)?.[1];
  const lines = /Public-Lines: \d+([\s\S]+)/.exec(open)?.[1];
  return lines && cipher !== 'none' ? Buffer.from(lines, 'base64') : null;
}

/** A length in four bytes, then the content. Throws when there is less. */
export function firstField(bytes: Buffer): Buffer {
  const end = 4 + bytes.readUInt32BE();
  if (end > bytes.length) throw new RangeError('The key ends too early.');
  return bytes.subarray(4, end);
}
