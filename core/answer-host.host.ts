import { takeAnswer } from './ask-page.ts';

/** A page tells how one of the `pageRequests` gets on. */
export async function answerHost(id: string, news: 'opened' | 'closed' | 'blocked'): Promise<void> {
  takeAnswer(id, news);
}
