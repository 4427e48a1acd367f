export const defaultForeground = '\x1b[39m';

/** The sequence that sets the text's colour again after the output has sent "ESC [ parameters m". */
export function changeForeground(current: string, parameters: string): string {
  const parts = parameters.split(';');
  let foreground = current;
  for (let index = 0; index < parts.length; index++) {
    const part = parts[index] as string;
    const code = Number(part);
    if (code === 0 || code === 39) foreground = defaultForeground;
    else if ((code >= 30 && code <= 37) || (code >= 90 && code <= 97)) foreground = `\x1b[${code}m`;
    else if (part.startsWith('38:')) foreground = `\x1b[${part}m`;
    else if (code === 38 || code === 48 || code === 58) {
      // Text, background and underline are followed by the colour's own numbers.
      const length = { 5: 2, 2: 4 }[Number(parts[index + 1])] ?? 0;
      const color = parts.slice(index + 1, index + 1 + length).map(Number);
      if (code === 38 && length > 0 && color.length === length && !color.includes(Number.NaN)) {
        foreground = `\x1b[38;${color.join(';')}m`;
      }
      index += length;
    }
  }
  return foreground;
}
