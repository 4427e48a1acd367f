import type { TerminalSize } from '#contract/terminal-size.ts';

/** The newest output of a session, in UTF-16 units. */
const windowSize = 1_048_576;

/** Small pieces are joined up to this length, so that the window never holds many. */
const blockSize = 16_384;

/** What a terminal of this size has shown in the end. */
export interface FormerScreen extends TerminalSize {
  text: string;
}

/** Keeps the newest output. Adding to it costs the same however much it holds. */
export class OutputWindow {
  /** Stands for what came before the output, as long as nothing is missing between them. */
  former: FormerScreen | null = null;
  /** Older lines than those of `former`, which may come later. */
  above = '';
  private blocks: string[] = [];
  private length = 0;

  append(text: string): void {
    const last = this.blocks.length - 1;
    const newest = this.blocks[last];
    if (newest !== undefined && newest.length < blockSize) this.blocks[last] = newest + text;
    else this.blocks.push(text);
    this.length += text.length;
    for (
      let oldest = this.blocks[0];
      oldest && this.length - oldest.length >= windowSize;
      oldest = this.blocks[0]
    ) {
      this.blocks.shift();
      this.former = null;
      this.above = '';
      this.length -= oldest.length;
    }
  }

  begin(former: FormerScreen): void {
    this.former = former;
    this.above = '';
    this.blocks = [];
    this.length = 0;
  }

  read(): string {
    return this.blocks.join('').slice(-windowSize);
  }
}
