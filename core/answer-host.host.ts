import { takeAnswer } from './ask-page.ts';

/** By the page, about one of its `pageRequests`. */
export async function answerHost(id: string, news: 'opened' | 'closed' | 'blocked'): Promise<void> {
  takeAnswer(id, news);
}
