import { useEffect, useState } from 'react';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { pageBeginnings } from '#platform/shared-state.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { saveBrowserLettering } from '#terminal/browser-lettering.ts';

/** In milliseconds. Programs draw their whole screen anew for each size. */
const resizeEvery = 100;
/** How long the last size stays on the screen. */
const showTime = 700;

/** Follows a terminal's size, and the fingers that change its font. */
export function useTerminalFontLayout(sessionId: string) {
  const [shownFontSize, setShownFontSize] = useState<number | null>(null);
  const [pinch] = useState(() => new FontSizePinch(sessionId, setShownFontSize));
  useEffect(() => () => pinch.stop(), [pinch]);
  // Another page may have given the session its own.
  useEffect(() => pageBeginnings.listen(pinch.sendSize), [pinch]);
  return { shownFontSize, resize: pinch.resize, change: pinch.change };
}

class FontSizePinch {
  private readonly sessionId: string;
  private readonly show: (fontSize: number | null) => void;
  private isChanging = false;
  private size: TerminalSize | null = null;
  private resizing: ReturnType<typeof setTimeout> | undefined;
  private hiding: ReturnType<typeof setTimeout> | undefined;

  constructor(sessionId: string, show: (fontSize: number | null) => void) {
    this.sessionId = sessionId;
    this.show = show;
  }

  readonly resize = (size: TerminalSize): void => {
    this.size = size;
    if (this.isChanging) this.resizing ??= setTimeout(this.sendSize, resizeEvery);
    else this.sendSize();
  };

  readonly change = ({ phase, fontSize }: { phase: 'changed' | 'ended'; fontSize: number }): void => {
    clearTimeout(this.hiding);
    this.show(fontSize);
    if (phase === 'changed') {
      this.isChanging = true;
      return;
    }
    this.hiding = setTimeout(() => this.show(null), showTime);
    if (!this.isChanging) return;
    this.isChanging = false;
    this.sendSize();
    // All terminals take it from there.
    saveBrowserLettering({ fontSize });
  };

  stop(): void {
    clearTimeout(this.hiding);
    clearTimeout(this.resizing);
  }

  readonly sendSize = (): void => {
    clearTimeout(this.resizing);
    this.resizing = undefined;
    // A failure stands in the terminal.
    if (this.size) sshSessionManager.resize(this.sessionId, this.size.cols, this.size.rows).catch(() => {});
  };
}
