import { expect, test } from 'vitest';
import { alertQueue } from './alert-queue.ts';

const ask = (title: string) =>
  alertQueue.show({ title, buttons: [{ id: 'yes', label: 'Yes', role: 'default' }], dismissible: true });
const shown = () => {
  const now = alertQueue.shown();
  return now && [now.question.title, now.isOpen];
};

test('an alert waits until the one before it is answered and gone', async () => {
  const first = ask('first');
  const second = ask('second');
  expect(shown()).toEqual(['first', true]);

  alertQueue.answer('yes');
  // A double tap reaches the closing alert once more and must not answer the next one.
  alertQueue.answer('yes');
  await expect(first).resolves.toBe('yes');
  expect(shown()).toEqual(['first', false]);

  alertQueue.showNext();
  expect(shown()).toEqual(['second', true]);
  alertQueue.answer(null);
  await expect(second).resolves.toBeNull();
  alertQueue.showNext();
  expect(shown()).toBeNull();
});
