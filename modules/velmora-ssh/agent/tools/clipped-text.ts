import { hideSecrets } from './hide-secrets.ts';

/** What fits on the user's screen, and is enough for a model. */
export const shownLimit = 20_000;

/** A secret can only be known as a whole, so more is kept than is given. */
const margin = 8000;

/** Takes in any amount of what a server says, and gives its beginning and its end without secrets. */
export function createClippedText(limit = shownLimit) {
  const kept = limit / 2 + margin;
  let length = 0;
  let start = '';
  let end = '';
  return {
    add(raw: string) {
      // The kernel has it between the arguments of a program, where blanks tell which of them are secret.
      const text = raw.replaceAll('\0', ' ');
      length += text.length;
      const fits = kept - start.length;
      start += text.slice(0, fits);
      end += text.slice(Math.max(0, fits));
      // Now and then, as cutting costs more than adding.
      if (end.length >= 4 * kept) end = end.slice(-kept);
    },
    toString() {
      if (length === start.length + end.length) return clip(hideSecrets(start + end), limit);
      // The first line may begin within a secret, and the last one end there.
      const nextLine = end.indexOf('\n') + 1;
      const last = hideSecrets(nextLine < margin ? end.slice(nextLine) : end);
      const first = hideSecrets(start.slice(0, start.lastIndexOf('\n') + 1) || start);
      return join(first, last, length, limit);
    },
  };
}

export const clip = (text: string, limit = shownLimit): string =>
  text.length > limit ? join(text, text, text.length, limit) : text;

function join(start: string, end: string, length: number, limit: number): string {
  const half = limit / 2 - 50;
  const dropped = `\n[... ${length - 2 * half} or more characters left out ...]\n`;
  // Services refuse half a character for good.
  return (start.slice(0, half) + dropped + end.slice(-half)).toWellFormed();
}
