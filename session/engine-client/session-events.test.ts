import { beforeEach, expect, test, vi } from 'vitest';
import { type NativeSessionEvent, SessionEvents } from './session-events.ts';

const output = (data: string, sessionId = 's') => ({ sessionId, stream: 'output', data }) as const;
const close = { sessionId: 's', stream: 'status', data: '', closeReason: 'remote-exit' } as const;

let events: SessionEvents;
beforeEach(() => {
  events = new SessionEvents();
});

function listen(sessionId = 's') {
  const heard: string[] = [];
  const listener = ({ stream, data }: NativeSessionEvent) =>
    heard.push(stream === 'status' ? 'closed' : data);
  return { heard, unlisten: events.subscribe(sessionId, listener) };
}

test('what comes early waits for the first listener, the end included', () => {
  for (const event of [output('a'), output('b'), close]) events.handleNativeEvent(event);
  const first = listen();
  expect(first.heard).toEqual(['a', 'b', 'closed']);
  events.handleNativeEvent(output('late'));
  expect([...first.heard, ...listen().heard]).toEqual(['a', 'b', 'closed']);
});

test('early output is limited, but the newest piece always stays', () => {
  for (const data of ['a'.repeat(600_000), 'b'.repeat(600_000)]) events.handleNativeEvent(output(data));
  expect(listen().heard.map((data) => data[0])).toEqual(['b']);
  events.handleNativeEvent(output('c'.repeat(2_000_000), 'other'));
  expect(listen('other').heard[0]).toHaveLength(2_000_000);
});

test('after the last listener has gone, nothing is kept for a minute', () => {
  vi.useFakeTimers();
  const [one, two] = [listen(), listen()];
  one.unlisten();
  events.handleNativeEvent(output('a'));
  two.unlisten();
  events.handleNativeEvent(output('b'));
  expect([one.heard, two.heard, listen().heard]).toEqual([[], ['a'], []]);

  events.end('s');
  expect(events.isSessionMuted('s')).toBe(true);
  vi.advanceTimersByTime(60_000);
  expect(events.isSessionMuted('s')).toBe(false);
  for (let count = 0; count <= 512; count++) events.muteSession(`${count}`);
  expect(['0', '1', '512'].map((id) => events.isSessionMuted(id))).toEqual([false, true, true]);
  vi.useRealTimers();
});
