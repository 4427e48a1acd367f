/** A finger that goes on to scroll has moved by then. In milliseconds, as the others. */
const touchDelay = 120;
const repeatDelay = 320;
const repeatInterval = 70;

/** Presses a key for as long as it is held: once, and after a while again and again. One key at a time. */
export class KeyRepeat<Key> {
  private readonly press: (key: Key, isRepeated: boolean) => void;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Touched, but perhaps only to scroll. */
  private touched: { key: Key } | null = null;

  constructor(press: (key: Key, isRepeated: boolean) => void) {
    this.press = press;
  }

  hold(key: Key, isTouch: boolean): void {
    this.cancel();
    if (isTouch) {
      this.touched = { key };
      this.timer = setTimeout(() => this.begin(key), touchDelay);
    } else {
      this.begin(key);
    }
  }

  /** A short tap counts too. */
  release(): void {
    const { touched } = this;
    this.cancel();
    if (touched) this.press(touched.key, false);
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.touched = null;
  }

  private begin(key: Key): void {
    this.touched = null;
    this.press(key, false);
    const again = () => {
      this.timer = setTimeout(again, repeatInterval);
      this.press(key, true);
    };
    this.timer = setTimeout(again, repeatDelay);
  }
}
