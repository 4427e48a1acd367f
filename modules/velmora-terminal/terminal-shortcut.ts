/** Copies what is selected, or leads out of the terminal, to its tools. */
type Letter = 'C' | 'K';

export const keyForTools = 'Ctrl+Shift+K';

/**
 * No program needs these keys: to it, Ctrl+Shift with a letter is no more than Ctrl. They go by the letter; a keyboard without
 * Latin ones has it where a US one does.
 */
export const isTerminalShortcut = (event: KeyboardEvent, letter: Letter): boolean =>
  event.type === 'keydown' && event.ctrlKey && event.shiftKey && event.keyCode === letter.charCodeAt(0);
