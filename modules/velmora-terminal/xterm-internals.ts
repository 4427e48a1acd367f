import type { IDisposable, Terminal } from '@xterm/xterm';

/** What xterm.js 6.0 knows but doesn't offer. The version is pinned, and the tests of the view fail without these. */
interface Internals {
  coreService: { onUserInput(listener: () => void): IDisposable };
  _writeBuffer: { handleUserInput(): void };
  _selectionService: { refresh(isMouseSelection?: boolean): void };
  _renderService: { _handleIntersectionChange(entry: { isIntersecting: boolean }): void };
}

const internals = (terminal: Terminal) => (terminal as unknown as { _core: Internals })._core;

/** Called just before `onData` brings what the user typed, pasted or pointed at; never before a reply to a program. */
export function onUserInput(terminal: Terminal, listener: () => void): void {
  internals(terminal).coreService.onUserInput(listener);
}

/**
 * The next write is taken in during its call, as xterm.js does it for the echo of a key. Otherwise a timer would do it,
 * and timers hardly run in a hidden page.
 */
export function writeAtOnce(terminal: Terminal): void {
  internals(terminal)._writeBuffer.handleUserInput();
}

/** xterm.js finds out by itself whether it can be seen, but a frame too late for a switch. */
export function setVisible(terminal: Terminal, isIntersecting: boolean): void {
  internals(terminal)._renderService._handleIntersectionChange({ isIntersecting });
}

/** xterm.js paints the selection anew with each line that scrolls: all rows a second time, even where nothing is selected. */
export function skipEmptySelections(terminal: Terminal): void {
  const service = internals(terminal)._selectionService;
  const refresh = service.refresh.bind(service);
  let isPainted = false;
  service.refresh = (isMouseSelection) => {
    const isThere = terminal.hasSelection();
    if (isThere || isPainted) refresh(isMouseSelection);
    isPainted = isThere;
  };
}
