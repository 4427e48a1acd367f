const smallest = 5;

/** Two fingers change the size of the text, which is measured anew when they have left. */
export function pinchFontSize(editor: HTMLElement, remeasure: () => void): void {
  const sizeNow = () => Number.parseFloat(getComputedStyle(editor).fontSize) || 16;
  const largest = Math.min(48, 2.5 * sizeNow());
  let pinch: { distance: number; size: number } | null = null;
  let wanted = 0;
  let frame = 0;

  const write = () => {
    frame = 0;
    editor.style.fontSize = `${wanted.toFixed(2)}px`;
  };
  const onStart = (event: TouchEvent) => {
    if (event.touches.length !== 2) return;
    event.preventDefault();
    pinch = { distance: distanceOf(event.touches), size: sizeNow() };
  };
  const onMove = (event: TouchEvent) => {
    if (!pinch || event.touches.length !== 2) return;
    event.preventDefault();
    const size = (pinch.size * distanceOf(event.touches)) / pinch.distance;
    wanted = Math.min(largest, Math.max(smallest, size));
    frame ||= requestAnimationFrame(write);
  };
  const onEnd = (event: TouchEvent) => {
    if (!pinch || event.touches.length >= 2) return;
    pinch = null;
    if (frame) {
      cancelAnimationFrame(frame);
      write();
    }
    remeasure();
  };
  const options = { capture: true, passive: false };
  document.addEventListener('touchstart', onStart, options);
  document.addEventListener('touchmove', onMove, options);
  document.addEventListener('touchend', onEnd, options);
  document.addEventListener('touchcancel', onEnd, options);
}

const distanceOf = ([one, other]: TouchList): number =>
  one && other ? Math.max(1, Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY)) : 1;
