/** Takes base64url too. */
export const decodeBase64 = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), (char) => char.charCodeAt(0));

/** Header or claims of a signed token. */
export const decodeTokenPart = (text: string) => JSON.parse(new TextDecoder().decode(decodeBase64(text)));
