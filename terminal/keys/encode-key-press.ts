import { encodeTerminalKey, type KeyModifiers } from '#modules/velmora-terminal/key-encoding.ts';

/** What a key of the strip or the keys panel sends, in the mode that the running program has asked for. */
export function encodeKeyPress(
  value: string,
  modifiers: KeyModifiers,
  applicationCursorKeys: boolean,
): string {
  const sent = encodeTerminalKey(value, modifiers);
  // Many full-screen programs know unmodified arrows in this form only.
  return applicationCursorKeys ? sent.replace(/^([^\w[])\[([ABCDHF])$/, '$1O$2') : sent;
}
