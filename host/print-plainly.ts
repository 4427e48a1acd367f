// biome-ignore lint/suspicious/noControlCharactersInRegex: a colour begins with one
const steering = /(?!\x1b\[[\d;]*m)[^\P{Cc}\t\n]/gu;

/**
 * Errors quote what servers say, and whoever runs the host reads them in a terminal: it must hear no commands, such as
 * those that fill the clipboard. Colours may stay.
 */
export function printPlainly(stream: Pick<NodeJS.WriteStream, 'write'>): void {
  const write = stream.write.bind(stream) as (text: unknown, ...rest: unknown[]) => boolean;
  stream.write = (text: unknown, ...rest: unknown[]) =>
    write(typeof text === 'string' ? text.replace(steering, '') : text, ...rest);
}
