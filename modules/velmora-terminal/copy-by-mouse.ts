import type { Terminal } from '@xterm/xterm';

/** In milliseconds: the line may be slow. */
const longestWait = 2000;
/** In pixels: a hand that only clicks may move so far. */
const unsteady = 4;

/**
 * A program that has the mouse, such as tmux, selects by itself and hands over the text. Only then may it, and once for each
 * selection: any server could change what its user pastes elsewhere. None may ask what was copied.
 */
export function copyByMouse(terminal: Terminal, view: HTMLElement): void {
  let selectedAt = -longestWait;
  const hasMouse = () => terminal.modes.mouseTrackingMode !== 'none';
  const follow = (press: MouseEvent) => {
    const isForProgram = hasMouse();
    const release = ({ detail, clientX, clientY }: MouseEvent) => {
      const isSelected =
        detail > 1 || Math.hypot(clientX - press.clientX, clientY - press.clientY) > unsteady;
      // As with Shift. What the user copies then, no program may replace, though he has tried without it before.
      if (terminal.hasSelection()) selectedAt = -longestWait;
      else if (isForProgram && isSelected) selectedAt = performance.now();
    };
    addEventListener('mouseup', release, { capture: true, once: true });
  };
  view.addEventListener('mousedown', follow, { capture: true });
  terminal.parser.registerOscHandler(52, (sequence) => {
    if (hasMouse() && performance.now() - selectedAt < longestWait) {
      selectedAt = -longestWait;
      copy(sequence.slice(sequence.indexOf(';') + 1));
    }
    return true;
  });
}

function copy(base64: string): void {
  try {
    const bytes = Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));
    // Browsers may refuse.
    if (bytes.length > 0) navigator.clipboard.writeText(new TextDecoder().decode(bytes)).catch(() => {});
  } catch {
    // A question, or no text.
  }
}
