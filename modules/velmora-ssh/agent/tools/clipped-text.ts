/** What fits on the user's screen, and is enough for a model. */
export const shownLimit = 20_000;

/** Takes in any amount of text and keeps its beginning and its end. */
export interface ClippedText {
  add(text: string): void;
  toString(): string;
}

export function createClippedText(limit = shownLimit): ClippedText {
  const half = limit / 2 - 50;
  let start = '';
  let end = '';
  let left = 0;
  return {
    add(text) {
      const fits = half - start.length;
      start += text.slice(0, fits);
      end += text.slice(Math.max(0, fits));
      // Now and then, as cutting costs more than adding.
      if (end.length < 4 * half) return;
      left += end.length - half;
      end = end.slice(-half);
    },
    toString() {
      const cut = Math.max(0, end.length - half);
      const dropped = left + cut;
      if (!dropped) return start + end;
      return `${start}\n[... ${dropped} characters left out ...]\n${end.slice(cut)}`;
    },
  };
}

export function clip(text: string, limit = shownLimit): string {
  const clipped = createClippedText(limit);
  clipped.add(text);
  return clipped.toString();
}
