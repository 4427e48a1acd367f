import type { Terminal } from '@xterm/xterm';

/** What a badge in the top right corner covers, in pixels. */
const corner = { width: 48, height: 21 };

/** Reports whether there is text in the top right corner, at the first painting and at each change. */
export function followCornerText(terminal: Terminal, report: (hasText: boolean) => void): void {
  let hadText: boolean | undefined;
  terminal.onRender(({ start }) => {
    const { fontSize = 13, lineHeight = 1.25 } = terminal.options;
    // Close enough, and free: measuring would lay out the page with each painting. The last part is space between lines.
    const rows = Math.ceil(corner.height / (1.17 * fontSize * lineHeight) - 0.2);
    if (start >= rows) return;
    const columns = Math.ceil(corner.width / (0.6 * fontSize));
    const { active } = terminal.buffer;
    const hasText = Array.from({ length: rows }, (_, row) => active.getLine(active.viewportY + row)).some(
      (line) => line?.translateToString(true, terminal.cols - columns).trim(),
    );
    if (hasText !== hadText) report(hasText);
    hadText = hasText;
  });
}
