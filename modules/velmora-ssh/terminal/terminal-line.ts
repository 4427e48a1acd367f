import type { TerminalSize } from '#contract/terminal-size.ts';

/** What a terminal is connected to: an SSH shell, a Telnet connection. */
export interface TerminalLine {
  /** Hands over what arrives. With null it waits, in the end at the sender. */
  read(listener: ((bytes: Buffer) => void) | null): void;
  write(bytes: Buffer): void;
  resize(size: TerminalSize): void;
  /** So much has been used up: the other side may send as much again. */
  taken(bytes: number): void;
}
