import type { Share } from '#contract/platform.ts';
import { fileAddress } from './host-address.ts';

/** The system's share sheet. Where there is none, as on most desktops, the browser saves a file instead. */
export const browserShare: Share = {
  async text(title, text) {
    if (!(await offer({ title, text }))) save(new File([text], `${title}.txt`, { type: 'text/plain' }));
  },
  async file(title, uri, mimeType) {
    const response = await fetch(fileAddress(uri), { cache: 'no-store' });
    if (!response.ok) throw new Error(`The file can't be read (${response.status}).`);
    const content = await response.blob();
    const name = decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1));
    const file = new File([content], name, { type: mimeType || content.type });
    if (!(await offer({ title, files: [file] }))) save(file);
  },
};

/** False when the system doesn't take it; true also when the user has changed their mind. */
async function offer(content: ShareData): Promise<boolean> {
  if (!navigator.canShare?.(content)) return false;
  try {
    await navigator.share(content);
    return true;
  } catch (error) {
    return (error as DOMException).name === 'AbortError';
  }
}

function save(file: File): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = file.name;
  link.click();
  // The browser reads it after the click.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
