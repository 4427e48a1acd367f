import { passwordWords } from '#contract/ssh/question-words.ts';

const question = new RegExp(`(?:${passwordWords.source})[^:：]*[:：]\\s*$`, 'i');
/** No question is longer, and a line may be as long as the server likes. */
const longestQuestion = 300;

/** Whether a program waits for a password in this line. Most ask in the language of the server. */
export const asksForPassword = (textBeforeCursor: string): boolean =>
  question.test(textBeforeCursor.slice(-longestQuestion));
