import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createRandom } from '#lab/fuzz/random.ts';
import { orderPatience } from '#platform/order.ts';
import { MessageFlow } from './message-flow.ts';

interface Message {
  id: number | string;
  lane: string;
  text: string;
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Both ends of a link, and a line between them that carries what it is told to. */
function createLine() {
  const arrived: Message[] = [];
  const page = new MessageFlow<Message, Message>(() => {});
  const host = new MessageFlow<Message, Message>((message) => arrived.push(message));
  const toPage: (string | Uint8Array)[] = [];
  const toHost: (string | Uint8Array)[] = [];
  const line = {
    page,
    arrived,
    /** Of how many messages the host has only a part. */
    unfinished: (): number => Reflect.get(host, 'arriving').size,
    connect() {
      const [there, here] = [host.received, page.received];
      page.attach({ send: (data: string | Uint8Array) => void toHost.push(data) }, there);
      host.attach({ send: (data: string | Uint8Array) => void toPage.push(data) }, here);
    },
    cut() {
      toPage.length = toHost.length = 0;
      page.detach();
      host.detach();
    },
    carry(pieces: number) {
      for (const [underway, end] of [
        [toHost, host],
        [toPage, page],
      ] as const)
        for (const data of underway.splice(0, pieces)) end.receive(data);
    },
    /** Until both ends know that all has arrived. */
    carryAll() {
      do {
        while (toHost.length + toPage.length > 0) line.carry(1);
        vi.advanceTimersByTime(1000);
      } while (toHost.length + toPage.length > 0);
    },
  };
  return line;
}

test('over a line that is cut at random, each message arrives once and in its order, an order once or never', () => {
  const lanes = ['', 'file', 'list'];
  for (let seed = 0; seed < 300; seed += 1) {
    const random = createRandom(seed);
    const line = createLine();
    const sent: Message[] = [];
    const lapsed: unknown[] = [];
    let isConnected = false;
    for (let id = 0; id < 400; id += 1) {
      const lane = random.pick(lanes);
      const isOrder = !lane && random.chance(1 / 3);
      const message = { id, lane, text: 'x'.repeat(random.number(random.chance(0.1) ? 60_000 : 100)) };
      sent.push(message);
      line.page.send(message, { lane, onGivenUp: isOrder ? () => lapsed.push(id) : undefined });
      const next = random.number(12);
      if (next < 6) line.carry(random.number(8));
      else if (next === 6) vi.advanceTimersByTime(random.number(orderPatience * 1.5));
      else if (next === 7 && isConnected) {
        line.cut();
        isConnected = false;
      } else if (next > 8 && !isConnected) {
        line.connect();
        isConnected = true;
      }
    }
    if (!isConnected) line.connect();
    line.carryAll();
    const about = `line ${seed}`;
    expect(new Set(lapsed).size, about).toBe(lapsed.length);
    for (const lane of lanes) {
      const due = sent.filter((message) => message.lane === lane && !lapsed.includes(message.id));
      expect(
        line.arrived.filter((message) => message.lane === lane),
        about,
      ).toEqual(due);
    }
    expect([line.page.waitingSize, line.page.hasUnconfirmed, line.unfinished()], about).toEqual([
      0,
      false,
      0,
    ]);
  }
});

test('what is ordered without a line lapses with what has just lapsed, until the host has got a newer order', () => {
  const line = createLine();
  const lapsed: string[] = [];
  const save = (id: string) => line.page.send({ id, lane: '', text: '' });
  const order = (id: string) =>
    line.page.send({ id, lane: '', text: '' }, { onGivenUp: () => lapsed.push(id) });
  line.connect();
  order('got, but not confirmed');
  line.carry(1);
  line.cut();
  order('cd build');
  vi.advanceTimersByTime(orderPatience);
  order('rm *');
  expect(lapsed).toEqual(['cd build', 'rm *']);

  // The host confirms the first one, and what nobody has ordered.
  line.connect();
  save('draft');
  line.carryAll();
  line.cut();
  order('rm -r *');
  expect(lapsed).toEqual(['cd build', 'rm *', 'rm -r *']);

  line.connect();
  order('pwd');
  line.carryAll();
  line.cut();
  order('ls');
  line.connect();
  line.carryAll();
  expect(lapsed).toHaveLength(3);
  expect(line.arrived.map(({ id }) => id)).toEqual(['got, but not confirmed', 'draft', 'pwd', 'ls']);
});

test('what was typed before and while the line was away goes ahead of files, also behind a long paste', () => {
  const line = createLine();
  line.connect();
  for (let file = 0; file < 10; file += 1)
    line.page.send(
      { id: file, lane: '', text: '' },
      { lane: `file ${file}`, follows: new Uint8Array(100_000) },
    );
  line.page.send({ id: 'pasted', lane: '', text: 'x'.repeat(6000) });
  line.page.send({ id: 'typed', lane: '', text: '' });
  line.cut();
  line.page.send({ id: 'typed meanwhile', lane: '', text: '' });
  line.connect();
  line.carry(3);
  expect(line.arrived.map(({ id }) => id)).toEqual(['pasted', 'typed', 'typed meanwhile']);
});
