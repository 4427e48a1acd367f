import type { Terminal } from '@xterm/xterm';

/** Output waits while the user selects: text that runs away can't be copied. The server may go on all the same. */
export class Stillness {
  private waiting: (() => void)[] | null = null;

  begin(): void {
    this.waiting ??= [];
  }

  end(): void {
    const waiting = this.waiting ?? [];
    this.waiting = null;
    for (const draw of waiting) draw();
  }

  /** False when there is no reason to wait. */
  delay(draw: () => void): boolean {
    this.waiting?.push(draw);
    return this.waiting !== null;
  }
}

/** As long as the button is down, unless the program gets the mouse. */
export function holdStillForMouse(terminal: Terminal, view: HTMLElement, stillness: Stillness): void {
  view.addEventListener('pointerdown', ({ pointerType, button, shiftKey }) => {
    const selects = terminal.modes.mouseTrackingMode === 'none' || shiftKey;
    if (pointerType !== 'mouse' || button !== 0 || !selects) return;
    stillness.begin();
    const released = new AbortController();
    const release = () => {
      released.abort();
      stillness.end();
    };
    for (const end of ['pointerup', 'pointercancel']) {
      addEventListener(end, release, { signal: released.signal });
    }
  });
}
