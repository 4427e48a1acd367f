import { createHash, timingSafeEqual } from 'node:crypto';

/** Takes as long for a nearly right secret as for a wrong one. */
export const sameText = (a: string, b: string): boolean => timingSafeEqual(digest(a), digest(b));

const digest = (text: string): Buffer => createHash('sha256').update(text).digest();
