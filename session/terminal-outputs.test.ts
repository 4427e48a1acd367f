/*
 * Checks with shells in a lab that a page which begins later shows what its sessions have shown
 * before, and goes on below it. The tests share one set of lab sessions: they connect, write
 * commands, replace the page with `changePage` and wait with `shows` until the recent text
 * matches. The sessions are destroyed after each test, while the set itself is closed at the end.
 * Where the lab doesn't work, the whole group is skipped.
 */
import headless from '@xterm/headless';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { formatMoment } from '#core/localization/format-moment.ts';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';

describe.runIf(labWorksHere)('a new page', () => {
  let sessions: LabSessions;
  const shows = (id: string, text: RegExp) =>
    vi.waitFor(() => expect(sessions.terminals.readRecent(id, 500)).toMatch(text), 10_000);

  beforeAll(async () => {
    for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    sessions = await startLabSessions([100, ...Array(60).fill(1000)]);
  });
  afterEach(() => sessions.destroyAll());
  afterAll(() => sessions.close());

  test('finds what the shells have shown before it, and goes on below', async () => {
    const id = await sessions.connect();
    // The shell joins `be""fore` into `before`, so the word stands in the output but not in the
    // echoed command, which the patterns could otherwise match. The background job writes a second
    // later, to have output arrive around the change of page.
    await sessions.manager.write(id, 'mark=same; echo be""fore; (sleep 1; echo mean""while) &\r');
    await shows(id, /^before/m);
    await sessions.changePage();
    await shows(id, /^before[\s\S]*meanwhile/m);
    // `mark` was set before the page changed, so `same-shell` proves that the same shell still
    // answers.
    await sessions.manager.write(id, 'echo $mark-shell\r');
    await shows(id, /^before[\s\S]*^same-shell/m);
    // The rows that were free below the former output are no lines of it.
    expect(sessions.terminals.readRecent(id, 500)).toMatch(/meanwhile\necho \$mark-shell\nsame-shell/);
    expect(sessions.terminals.readRecent(id, 500)).not.toMatch(/\n{3}/);
  });

  test('has the screen first, and the long history above it while the output goes on', async () => {
    const id = await sessions.connect();
    // `printf %060d` gives sixty zeros, which makes each line over 80 characters long and the 300
    // lines together more than 24,000.
    const lines = 'seq -f "%.0f of a long history, $(printf %060d)" 300';
    await sessions.manager.write(id, `${lines}; (sleep 1; echo; echo mean""while) &\r`);
    await shows(id, /^300 of/m);
    await sessions.changePage();
    const heard: Record<string, string> = {};
    sessions.terminals.subscribe(id, (text, kind) => {
      heard[kind] = (heard[kind] ?? '') + text;
    });
    await shows(id, /^1 of[\s\S]*^300 of[\s\S]*^meanwhile/m);
    expect(heard).toEqual({
      replayed: expect.stringMatching(/^(?![\s\S]*\n100 of)[\s\S]*\n300 of/),
      new: expect.stringContaining('meanwhile'),
      above: expect.stringMatching(/\n1 of[\s\S]*\n100 of(?![\s\S]*\n300 of)/),
    });
    // Who comes later hears the same.
    const later: string[] = [];
    sessions.terminals.subscribe(id, (text, kind) => void later.push(kind, text));
    // The callbacks run within `subscribe`, so `later` is already complete here. What the first
    // listener heard as `new` is `replayed` for this one, and the history still comes last, as
    // `above`.
    expect(later).toEqual(['replayed', expect.any(String), 'replayed', heard.new, 'above', heard.above]);
  });

  test.each([
    ['vi', (id: string) => sessions.manager.write(id, 'vi /etc/passwd\r'), /root:/],
    ['tmux', attachTmux, /\[work\]/],
  ])(
    'finds a connection that broke in %s and came back without it, below its former output',
    async (_, cover, covered) => {
      // The port is kept for the restart below, so that the session finds the server again where
      // it was.
      const port = Number(await sessions.lab.start('sshd.b'));
      const id = await sessions.connect({ port });
      const terminal = new headless.Terminal({ allowProposedApi: true });
      sessions.terminals.subscribe(id, (text) => terminal.write(text));
      await sessions.manager.write(id, 'echo be""fore\r');
      await shows(id, /^before/m);
      await cover(id);
      await shows(id, covered);
      await sessions.lab.stop('sshd.b');
      await sessions.until(id, ({ status }) => status !== 'connected');
      // What the program has drawn can be read until then.
      expect(sessions.terminals.readRecent(id, 500)).not.toContain('has been lost');
      await sessions.lab.start('sshd.b', { port });
      await sessions.until(id, ({ status }) => status === 'connected');
      // Both programs draw in the alternate buffer and the broken connection keeps them from
      // leaving it, so the output itself must bring the terminal back to the normal one.
      await vi.waitFor(() => expect(terminal.buffer.active.type).toBe('normal'));
      // When it broke, each page writes in its own zone.
      const day = new RegExp(`^before[^]*^${formatMoment(Date.now()).slice(0, 10)}`, 'm');
      await shows(id, day);
      await sessions.changePage();
      await shows(id, day);
      await sessions.manager.write(id, 'echo af""ter\r');
      await shows(id, /^before[\s\S]*has been lost[\s\S]*^after/m);
    },
  );

  test('reads what a session said that ended at once', async () => {
    const id = await sessions.connect({ startupCommand: 'echo good""bye; exit' });
    await sessions.until(id, ({ status }) => status === 'disconnected');
    await shows(id, /^goodbye[\s\S]*^Connection closed/m);
    await sessions.changePage();
    await shows(id, /^goodbye[\s\S]*^Connection closed/m);
  });

  async function attachTmux(id: string): Promise<void> {
    await sessions.manager.createTmuxSession(id, 'work');
    const { sessions: found } = await sessions.manager.listTmuxSessions(id);
    // `expect.fail()` throws, so an empty list ends the test here.
    await sessions.manager.attachTmuxSession(id, found[0] ?? expect.fail());
  }
});
