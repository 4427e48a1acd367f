/** In pixels: as near to the end counts as being there. */
const nearEnd = 48;
/** Scrolling that follows an input so closely is the user's own, also while the list runs on after a swipe. */
const ownScrollingMs = 200;

/**
 * Keeps the end of a growing list in sight as long as the user wants to see it: until he scrolls away or unfolds
 * something, and again once he is back at the end.
 */
export class EndFollower {
  private isFollowing = true;
  private isTouched = false;
  private userScrollsUntil = 0;
  private lastTop = 0;
  private lastHeight = 0;
  private scroller: HTMLElement | null = null;

  attach(scroller: HTMLElement, content: HTMLElement): () => void {
    this.scroller = scroller;
    // Both run after the layout and before the painting, so the end never leaves the sight.
    const resizing = new ResizeObserver(() => this.keep());
    resizing.observe(content);
    resizing.observe(scroller);
    // The list learns of an answer's new line so late that the first would tell only in the next frame.
    let height = content.offsetHeight;
    const growing = new MutationObserver(() => {
      const before = height;
      height = content.offsetHeight;
      if (height !== before) this.keep();
    });
    growing.observe(content, { attributeFilter: ['style'], subtree: true });
    const listening = new AbortController();
    const options = { passive: true, signal: listening.signal } as const;
    const input = () => {
      this.userScrollsUntil = performance.now() + ownScrollingMs;
    };
    for (const type of ['wheel', 'keydown', 'pointerdown', 'touchmove'] as const) {
      scroller.addEventListener(type, input, options);
    }
    scroller.addEventListener('touchstart', () => this.touch(true), options);
    for (const type of ['touchend', 'touchcancel'] as const) {
      scroller.addEventListener(type, () => this.touch(false), options);
    }
    scroller.addEventListener('scroll', () => this.scrolled(scroller), options);
    return () => {
      resizing.disconnect();
      growing.disconnect();
      listening.abort();
      this.scroller = null;
    };
  }

  /** The newest message has to come into sight. */
  readonly follow = (): void => {
    this.isFollowing = true;
    // The tap that asks for it scrolls nothing, but what it changes does.
    this.userScrollsUntil = 0;
    this.keep();
  };

  /** What the user is reading stays where it is. */
  readonly stop = (): void => {
    this.isFollowing = false;
  };

  private keep(): void {
    const { scroller } = this;
    if (!scroller || !this.isFollowing || this.isTouched) return;
    scroller.scrollTop = scroller.scrollHeight;
  }

  private touch(isTouched: boolean): void {
    this.isTouched = isTouched;
    this.userScrollsUntil = performance.now() + ownScrollingMs;
    if (!isTouched) this.keep();
  }

  private scrolled({ scrollTop, scrollHeight, clientHeight }: HTMLElement): void {
    const distance = scrollTop - this.lastTop;
    // A list that stays as it is doesn't scroll by itself: he holds the scroll bar, selects, or searches the page.
    const isSteady = scrollHeight === this.lastHeight;
    this.lastTop = scrollTop;
    this.lastHeight = scrollHeight;
    const now = performance.now();
    if (this.isTouched || now <= this.userScrollsUntil) this.userScrollsUntil = now + ownScrollingMs;
    else if (!isSteady) return;
    const left = scrollHeight - clientHeight - scrollTop;
    // A list that has become shorter moves up by itself, and stays at its end.
    if (distance < -2 && left > 1) this.isFollowing = false;
    else if (distance > 0 && left <= nearEnd) this.isFollowing = true;
  }
}
