import { existsSync } from 'node:fs';
import headless from '@xterm/headless';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';

const { engine, events, open, shows } = createLabEngine();

/** A loaded machine takes its time. */
const eventually = <Value>(look: () => Value) => vi.waitFor(look, 15_000);

const list = (id: string) => engine.listTmuxSessions(id);
const idOf = async (id: string, name: string) =>
  (await list(id)).sessions.find((session) => session.name === name)?.id as string;

/** What a terminal of this session shows, line by line. */
function watchScreen(id: string): () => string {
  const terminal = new headless.Terminal({ cols: 92, rows: 28, allowProposedApi: true });
  engine.listen('onData', ({ sessionId, data }) => {
    if (sessionId === id) terminal.write(data);
  });
  return () => {
    const { active } = terminal.buffer;
    const lines = Array.from(
      { length: 28 },
      (_, row) => active.getLine(active.baseY + row)?.translateToString(true) ?? '',
    );
    lines[active.cursorY] = `${lines[active.cursorY]?.slice(0, active.cursorX)}█`;
    return lines.join('\n').trim();
  };
}

describe.skipIf(!labWorksHere)('tmux', () => {
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(async () => {
    await engine.close();
    await lab?.close();
  });

  test('covers the shell and leaves it as it was, however it ends', async () => {
    const id = await open(port);
    const screen = watchScreen(id);
    await shows(id, /\$ $/);
    await engine.write(id, 'echo $((40+2))\nunfinished');
    await eventually(() => expect(screen()).toMatch(/^42[\s\S]*unfinished/m));
    const before = screen();
    await engine.createTmuxSession(id, 'work');
    const work = await idOf(id, 'work');
    // Servers allow ten channels, so each has to be given back.
    for (let times = 0; times < 10; times++) {
      await engine.attachTmuxSession(id, work);
      await engine.detachTmuxSession(id);
    }

    const ends: (() => unknown)[] = [
      () => engine.detachTmuxSession(id),
      () => engine.write(id, '\x02d'),
      () => engine.killTmuxSession(id, work),
    ];
    let round = 0;
    for (const end of ends) {
      await engine.attachTmuxSession(id, work);
      await eventually(() => expect(screen()).toMatch(/\[work\]/));
      expect(screen()).not.toContain('unfinished');
      expect(await list(id)).toMatchObject({ currentSession: 'work' });
      await engine.resize(id, 80, 20);
      await engine.write(id, `clear; sleep 0.5; stty size; echo $((${++round}+50))\r`);
      await eventually(() => expect(screen()).toMatch(new RegExp(`^19 80\n${50 + round}\n`, 'm')));
      await engine.resize(id, 92, 28);
      await end();
      await eventually(() => expect(screen()).toBe(before));
      expect(await list(id)).not.toHaveProperty('currentSession');
    }
    expect(events.some(({ name }) => name === 'onClose')).toBe(false);
    await engine.write(id, '\x15echo $((50+3))\n');
    await shows(id, /^53/m);
    await engine.disconnect(id);
  });

  test('knows what the user has attached by typing, and takes it over', async () => {
    const [id, other] = await Promise.all([open(port), open(port)]);
    const screen = watchScreen(id);
    await shows(id, /\$ $/);
    for (const name of ['typed', 'second']) await engine.createTmuxSession(id, name);
    await engine.write(id, 'tmux attach -t typed\n');
    await eventually(async () => expect(await list(id)).toMatchObject({ currentSession: 'typed' }));
    expect(await list(other)).not.toHaveProperty('currentSession');

    await engine.attachTmuxSession(id, await idOf(id, 'second'));
    await eventually(() => expect(screen()).toMatch(/\[second\]/));
    const { currentSession, sessions } = await list(id);
    expect(currentSession).toBe('second');
    expect(sessions.map(({ attachedClients }) => attachedClients)).toEqual([1, 0]);
    await engine.detachTmuxSession(id);
    await eventually(() => expect(screen()).toMatch(/detached.*\n.*\$ █$/));
    await engine.detachTmuxSession(id);
  });

  test("scrolls in sessions that others made, and leaves a pager's lines to the pager", async () => {
    const id = await open(port);
    const scroll = (lines: number, row = 0) => engine.scrollTmux(id, { lines, column: 0, row });
    const watched = watchScreen(id);
    // Without the last line, which tells the time.
    const screen = () => watched().replace(/ +$/gm, '').replace(/\n.*$/, '');
    await shows(id, /\$ $/);
    expect(await scroll(-5)).toBe(false);
    await engine.write(id, 'tmux new -s foreign\n');
    await eventually(() => expect(watched()).toMatch(/\[foreign\]/));
    await engine.write(id, 'seq 100 199\n');
    await eventually(() => expect(screen()).toMatch(/^199\n.*\$ █/m));
    const before = screen();
    expect(await scroll(-50)).toBe(true);
    await eventually(() => expect(screen()).toMatch(/^130$/m));
    // A phone is turned there and back.
    const [topLine] = /^\d+/.exec(screen()) ?? [];
    for (const [cols, rows] of [
      [80, 15],
      [92, 28],
    ] as const) {
      await engine.resize(id, cols, rows);
      await eventually(() => {
        expect(watched().split('\n')[rows - 1]).toMatch(/^\[foreign\]/);
        expect(/^\d+/.exec(screen())?.[0]).toBe(topLine);
      });
    }
    await scroll(60);
    await eventually(() => expect(screen()).toBe(before));
    await scroll(-5);
    await Promise.all(['echo ', 'whole', ' line\n'].map((text) => engine.write(id, text)));
    await eventually(() => expect(screen()).toMatch(/^whole line$/m));
    // A swipe still rolls out.
    let isRolling = true;
    const roll = async () => {
      while (isRolling) await scroll(-1);
    };
    const rolled = roll();
    for (const letter of 'echo each single letter\n') {
      await new Promise((resolve) => setTimeout(resolve, 40));
      void engine.write(id, letter);
    }
    isRolling = false;
    await rolled;
    await engine.write(id, '\n');
    await eventually(() => expect(screen()).toMatch(/^each single letter$/m));
    // The keys that lead back from tmux's own view do no more.
    await engine.write(id, 'cat -v\r');
    for (const key of ['q', '\x1b', '\r']) {
      await scroll(-5);
      await engine.write(id, key);
      await engine.write(id, 'quiet\r');
    }
    await eventually(() => expect(screen()).toMatch(/cat -v(\nquiet){6}\n█/));
    await engine.write(id, '\x04');
    await eventually(() => expect(screen()).toMatch(/\$ █/));
    await engine.write(id, 'seq 100 199 | less\n');
    await eventually(() => expect(screen()).toMatch(/^100\n/));
    await scroll(5);
    await eventually(() => expect(screen()).toMatch(/^105\n/));
    // The pane below the finger, whichever takes the keys; who types comes back to the last line in both.
    await engine.write(id, 'q');
    await eventually(() => expect(screen()).toMatch(/\$ █/));
    await engine.write(id, 'seq 100 199; tmux split-window\n');
    await eventually(() => expect(screen()).toMatch(/^─+\n.*\$ █/m));
    await engine.write(id, 'seq 300 399\n');
    await eventually(() => expect(screen()).toMatch(/^399$/m));
    const split = screen();
    await scroll(-5);
    await eventually(() => expect(screen()).not.toBe(split));
    expect(screen()).toMatch(/^399$/m);
    await scroll(-5, 20);
    await eventually(() => expect(screen()).not.toMatch(/^399$/m));
    await engine.write(id, '\f');
    await eventually(() => expect(screen()).toMatch(/^199$/m));
    await engine.disconnect(id);
  });

  test('gives a full-screen program its screen back', async () => {
    const id = await open(port);
    const screen = watchScreen(id);
    await engine.createTmuxSession(id, 'over');
    await engine.write(id, 'seq 100 199 | less\n');
    await eventually(() => expect(screen()).toMatch(/^100\n101[\s\S]*126\n:█$/));
    await engine.attachTmuxSession(id, await idOf(id, 'over'));
    await eventually(() => expect(screen()).toMatch(/\[over\]/));
    await engine.detachTmuxSession(id);
    await eventually(() => expect(screen()).toMatch(/^100\n101[\s\S]*126\n:█$/));
  });

  test('shows names of any kind and runs none of them', async () => {
    const id = await open(port);
    await shows(id, /\$ $/);
    const odd = `it's "a" $(touch x) 中; touch x`;
    await engine.write(id, "mkdir $'a:\\n$9:b'; cd a*\n");
    await engine.write(id, `tmux new -d -s 'it'"'"'s "a" $(touch x) 中; touch x'\n`);
    const session = await eventually(async () => (await idOf(id, odd)) ?? expect.fail());
    await engine.attachTmuxSession(id, session);
    expect(await list(id)).toMatchObject({ currentSession: odd });
    await engine.detachTmuxSession(id);

    const id9 = "$9'; touch x; '";
    const calls = await Promise.allSettled([
      engine.attachTmuxSession(id, id9),
      engine.killTmuxSession(id, id9),
      engine.renameTmuxSession(id, id9, 'fine'),
      engine.renameTmuxSession(id, session, '$(touch x)'),
      engine.createTmuxSession(id, '-d; touch x'),
    ]);
    expect(calls.map(({ status }) => status)).toEqual(calls.map(() => 'rejected'));
    // One that had the same number, until tmux began anew.
    const former = session.replace(/\d$/, (digit) => String(9 - Number(digit)));
    for (const act of [
      () => engine.attachTmuxSession(id, former),
      () => engine.renameTmuxSession(id, former, 'other'),
      () => engine.killTmuxSession(id, former),
    ]) {
      await expect(act()).rejects.toThrow('tmux session ended');
    }
    await engine.renameTmuxSession(id, session, 'plain');
    expect(await idOf(id, 'plain')).toBe(session);
    expect(existsSync(`${lab.folder}/home/x`)).toBe(false);
  });
});
