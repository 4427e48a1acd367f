import type { TerminalEncoding } from '#contract/ssh/connection.ts';
import { encodeText } from '#modules/velmora-ssh/terminal/text-encoding.ts';
import { ToolFailure } from './tool.ts';

/**
 * GBK writes some rare letters with a sign of the shell in them, such as "|". A shell that reads single bytes would act on it,
 * and nobody has judged that.
 */
export function encodeCommand(command: string, encoding: TerminalEncoding): Buffer {
  const letter = command
    .match(beyondASCII)
    ?.find((each) => holdsSign.test(encodeText(each, encoding).toString('latin1')));
  if (letter)
    throw new ToolFailure(
      `In this server's encoding the letter "${letter}" holds a sign of the shell. No command can have it.`,
    );
  return encodeText(command, encoding);
}

const beyondASCII = /[^\0-\x7f]/gu;
const holdsSign = /[^\w\x80-\xff]/;
