/**
 * A text without its commands for a terminal. One that never ends is taken to end where the next begins: Node's own
 * function looks for the end of each, which takes seconds for some kilobytes.
 */
export const withoutSequences = (text: string): string => text.replace(sequences, '');

const sequences =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they begin and end with some
  /(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]?|(?:\x1b[\]PX^_]|[\x90\x98\x9d-\x9f])[^\x07\x1b\x9c]*(?:\x07|\x1b\\|\x9c)?|\x1b[ -/]*[0-~]?/g;
