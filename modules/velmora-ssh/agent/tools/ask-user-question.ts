/*
 * Tells the model how to ask the user something, and cuts what it sends down to a clipped question
 * and at most ten answers of limited length.
 */
import type { ToolArguments } from '#contract/ssh/agent-tools.ts';
import type { ToolDescription } from '#modules/velmora-ssh/agent/model/protocol.ts';
import { clip } from './clipped-text.ts';
import type { ToolInput } from './tool-input.ts';

const longestOption = 1000;

/** Waits for the user instead of doing something, so it has no step. */
export const askUserQuestion: ToolDescription = {
  name: 'ask_user_question',
  description:
    'Asks the user, when only he can know or decide. Not for permission to do something: that is asked for by itself.',
  parameters: {
    type: 'object',
    properties: {
      question: { type: 'string' },
      options: {
        type: 'array',
        items: { type: 'string' },
        description: 'Answers to choose from, if there are some.',
      },
    },
    required: ['question'],
  },
};

export function readQuestion(input: ToolInput): ToolArguments['ask_user_question'] {
  // A lone string becomes a list of one, and a missing value falls out with blanks and whatever
  // else is no text.
  const options = [input.value('options')].flat().filter((each) => typeof each === 'string' && each.trim());
  const shown = options.slice(0, 10).map((option) => String(option).slice(0, longestOption));
  // Without answers the spread adds nothing, so options is absent rather than an empty list.
  return { question: clip(input.text('question')), ...(shown.length && { options: shown }) };
}
