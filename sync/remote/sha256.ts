/** Longer texts are copied in turns of their own: each copy takes some milliseconds, on slow machines a hundred. */
const long = 1024 * 1024;

/** Of the text as UTF-8, in hexadecimal. */
export async function sha256(text: string): Promise<string> {
  const letOthersWork = async () => {
    if (text.length > long) await new Promise((resolve) => setTimeout(resolve));
  };
  await letOthersWork();
  const bytes = new TextEncoder().encode(text);
  await letOthersWork();
  const digest = await crypto.subtle.digest('SHA-256', bytes);
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
