import { unsentNotes } from '#core/page-notes.ts';

/**
 * Takes what the host has not heard of, as it was away, along to the next page: in the state of the history's entry, as
 * nothing else outlives the way there. To be called before anybody else writes that state; the result hands over what
 * the last page has left.
 */
export function carryNotes(): () => Promise<void> {
  unsentNotes.add(history.state?.notes ?? []);
  unsentNotes.onLeft = carry;
  // Often too late for a reload, but there may have been no sign before.
  addEventListener('beforeunload', carry);
  return () => unsentNotes.send().then(carry);
}

function carry(): void {
  const notes = unsentNotes.get();
  if (notes.length > 0 || history.state?.notes) history.replaceState({ ...history.state, notes }, '');
}
