/** In pixels: as near to the end counts as being there. */
const nearEnd = 48;
/** Scrolling that follows an input so closely is the user's own, also while the list runs on after a swipe. */
const ownScrollingMs = 200;

/**
 * Keeps the end of a growing list in sight as long as the user wants to see it: until he scrolls away or touches what
 * stands there, and again once he is back at the end. What he has touched stays in its place.
 */
export class EndFollower {
  private isFollowing = true;
  private isTouched = false;
  /** What the user has pointed at last, and where it stands in the window. */
  private held: { part: Element; top: number } | null = null;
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
    for (const type of ['wheel', 'keydown', 'pointerdown', 'touchmove'] as const) {
      scroller.addEventListener(type, ({ target }) => this.input(target as Element), options);
    }
    let wasFollowing = true;
    const press = () => {
      wasFollowing = this.isFollowing;
      this.isFollowing = false;
      // Scrolling that is told of only now was not his.
      this.lastTop = scroller.scrollTop;
    };
    // Keys press buttons too.
    for (const type of ['pointerdown', 'click'] as const) content.addEventListener(type, press, options);
    // It was no touch: the finger scrolls, and its way tells what the user wants.
    const scroll = () => {
      this.isFollowing = wasFollowing;
    };
    content.addEventListener('pointercancel', scroll, options);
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

  private input(part: Element): void {
    this.userScrollsUntil = performance.now() + ownScrollingMs;
    this.held = { part, top: part.getBoundingClientRect().top };
  }

  private keep(): void {
    const { scroller, held } = this;
    if (!scroller) return;
    if (this.isFollowing && !this.isTouched) {
      scroller.scrollTop = scroller.scrollHeight;
    } else if (held?.part.isConnected) {
      // The list itself scrolls on when a part grows that begins above the window.
      const distance = held.part.getBoundingClientRect().top - held.top;
      if (Math.abs(distance) >= 1) scroller.scrollTop += distance;
    }
  }

  private touch(isTouched: boolean): void {
    this.isTouched = isTouched;
    this.userScrollsUntil = performance.now() + ownScrollingMs;
    if (!isTouched) this.keep();
  }

  private scrolled({ scrollTop, scrollHeight, clientHeight }: HTMLElement): void {
    if (this.held) this.held.top = this.held.part.getBoundingClientRect().top;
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
