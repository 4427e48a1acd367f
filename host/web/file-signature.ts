import { createHmac } from 'node:crypto';
import { fileKeyText, type PageMark } from '#contract/login-proof.ts';
import { sameText } from './same-text.ts';

/** Whether one of our pages has asked for this file: addresses of files travel openly, so each is good for one. */
export function isSignedFile(url: URL, key: Buffer, mark: Pick<PageMark, 'run' | 'secret'>): boolean {
  const fileKey = createHmac('sha256', key).update(fileKeyText(mark)).digest();
  const signature = createHmac('sha256', fileKey)
    .update(url.searchParams.get('uri') ?? '')
    .digest('hex');
  return sameText(url.searchParams.get('signature') ?? '', signature);
}
