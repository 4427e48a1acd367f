import { spawnSync } from 'node:child_process';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { outputCredit, type SessionClosed } from '#contract/ssh/session.ts';
import { signalAll } from '#lab/inside-lab.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine, type HostConfig, labHost } from '#lab/lab-engine.ts';

const { engine, events, open, shows, output, closed } = createLabEngine();

describe.skipIf(!labWorksHere)('a session', () => {
  let lab: Lab;
  let port: string;
  const ports: Record<string, string> = {};
  beforeAll(async () => {
    lab = await openLab();
    for (const name of ['sshd', 'sshd.b', 'sshd.c']) ports[name] = await lab.start(name);
    port = ports.sshd as string;
  });
  afterAll(async () => {
    await engine.close();
    await lab?.close();
  });

  test('passes characters of either encoding whole, split over packets or not', async () => {
    for (const encoding of ['utf-8', 'gbk'] as const) {
      const id = await open(port, { encoding });
      // The server sends every byte in a packet of its own.
      const bytes = "$(printf '中文' | od -An -to1)";
      await engine.write(id, `for b in ${bytes}; do printf "\\\\$b"; sleep 0.02; done; echo END\n`);
      await shows(id, /^中文END/m);
      await engine.disconnect(id);
    }
  });

  test.each<[HostConfig['backspaceMode'], string]>([
    ['default', '177'],
    ['ctrl_h', '010'],
  ])('sends the backspace key in the way "%s"', async (backspaceMode, code) => {
    const id = await open(port, { backspaceMode });
    await engine.write(id, 'stty -icanon -echo; echo $((70+7)); head -c 1 | od -An -to1; stty icanon echo\n');
    await shows(id, /^77/m);
    await engine.write(id, '\x7f');
    await shows(id, new RegExp(`^ ${code}`, 'm'));
    // The server's line editing takes the same key.
    await engine.write(id, 'echo $((40+2)); cat\n');
    await shows(id, /^42/m);
    await engine.write(id, 'ax\x7fb\n');
    await shows(id, /^ab\r\n/m);
    await engine.disconnect(id);
  });

  test('types its start-up command once the shell has greeted, before what is typed ahead, and names the system', async () => {
    const id = await open(port, { startupCommand: 'echo $((40+2))' });
    await engine.write(id, ': ');
    await shows(id, /^42/m);
    expect(output(id).match(/echo/g)).toHaveLength(1);
    await engine.write(id, '; echo $((70+7))\n');
    await shows(id, /^77/m);
    // Else Backspace would take a part of a character.
    await engine.write(id, 'stty -a; echo "locale: $LANG"\n');
    await shows(id, / iutf8[\s\S]*^locale: .*UTF-8/im);
    expect(await engine.detectOS(id)).toMatch(/^[A-Z][\w/ .()]+$/);
    await engine.disconnect(id);
  });

  test('edits its lines itself where the server gives it no terminal', async () => {
    const bare = await open(await lab.start('sshd.bare', { env: { LAB_SSHD: 'PermitTTY no' } }));
    await engine.write(bare, 'half');
    // As a snippet comes: it empties the line first.
    await engine.write(bare, '\x05\x15echo 中x\x7f\x7f $((40+2))\r');
    await shows(bare, /^half\^U\r\necho 中x[\b ]+\$\(\(40\+2\)\)\r\n42\r\n/);
    await engine.write(bare, 'half\x03\x04');
    expect(await closed(bare)).toMatchObject({ closeReason: 'remote-exit' });
  });

  test('takes a command of the app only while its own shell waits for one', async () => {
    const id = await open(port);
    await shows(id, /\$ $/);
    const takes = (isTaken: boolean) =>
      vi.waitFor(async () => expect(await engine.typeAtPrompt(id, ': \r')).toBe(isTaken), 15_000);
    // Inside tmux the shell of its pane counts.
    for (const way of ['', 'tmux new -s prompt\r']) {
      await engine.write(id, way);
      await takes(true);
      // A shell that somebody goes on to, as with "ssh".
      await engine.write(id, 'bash\r');
      await takes(false);
      await engine.write(id, 'exit\r');
      await takes(true);
      // A question of the shell's own.
      await engine.write(id, 'read answer\r');
      await takes(false);
      await engine.write(id, '\r');
      await takes(true);
    }
    await engine.write(id, 'echo $((400+20))\r');
    await shows(id, /420/);
    await engine.disconnect(id);
  });

  test('that its user has not ended is told from one that he has', async () => {
    const full = await open(port, { startupCommand: 'echo "No"body gets in; exit' });
    await shows(full, /^Nobody/m);
    expect(await closed(full)).toMatchObject({ closeReason: 'turned-away' });

    const idle = await open(port);
    await engine.write(idle, 'TMOUT=1\n');
    const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 900_000);
    expect(await closed(idle)).toMatchObject({ closeReason: 'turned-away' });
    clock.mockRestore();
    expect(output(idle)).toContain('auto-logout');
  });

  test('for files gets its shell when it becomes a terminal', async () => {
    const id = await open(port, { notificationPurpose: 'sftp' });
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(output(id)).toBe('');
    await engine.resize(id, 60, 20);
    await shows(id, /\$ $/);
    await engine.write(id, 'stty size; exit\n');
    await shows(id, /^20 60/m);
    expect(await closed(id)).toMatchObject({ closeReason: 'remote-exit' });
  });

  test.each<[string, string, (id: string) => unknown, SessionClosed['closeReason'], RegExp]>([
    ['exit', 'sshd', (id) => engine.write(id, 'exit 3\n'), 'remote-exit', /^Connection closed\.$/],
    [
      'a killed shell',
      'sshd',
      (id) => engine.write(id, 'kill -9 $$\n'),
      'turned-away',
      /^Connection closed\.$/,
    ],
    ['the user', 'sshd', (id) => engine.disconnect(id), 'user-disconnect', /^Connection closed\.$/],
    ['a stopped server', 'sshd.b', () => signalAll(lab, 'sshd.b', 'SIGSTOP'), 'transport-error', /ETIMEDOUT/],
    ['a killed server', 'sshd.c', () => lab.stop('sshd.c'), 'transport-error', /^connection closed$/],
  ])('ended by %s says so once, as the last event', async (_, server, end, closeReason, text) => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
    const id = await open(ports[server] as string, { sshKeepAlive: true });
    await shows(id, /\$ $/);
    await end(id);
    // Only the keep-alive notices a server that hangs.
    if (server === 'sshd.b') await vi.advanceTimersByTimeAsync(25_000);
    expect(await closed(id)).toMatchObject({ closeReason, data: expect.stringMatching(text) });
    await vi.advanceTimersByTimeAsync(25_000);
    vi.useRealTimers();

    const own = events.filter(({ event }) => 'sessionId' in event && event.sessionId === id);
    expect(own.map(({ name }) => name).lastIndexOf('onClose')).toBe(own.length - 1);
    expect(own.filter(({ name }) => name === 'onClose')).toHaveLength(1);
    const latencies = own.flatMap(({ event }) => ('level' in event ? event.level : []));
    expect(latencies).toContain('good');
    if (server === 'sshd.b') expect(latencies).toContain('poor');
    await expect(engine.write(id, 'x')).rejects.toThrow('session is not connected');
    await engine.disconnect(id);
  });

  test('that is never answered times out, or ends by its user, with the page or the next one on its screen', async () => {
    const stopped = ports['sshd.b'] as string;
    signalAll(lab, 'sshd.b', 'SIGSTOP');
    const result = await engine.connect(labHost(stopped, { timeoutSec: 0.5 }));
    expect(result).toMatchObject({ ok: false, error: { code: 'ETIMEDOUT' } });

    const cancelled = { ok: false, error: { message: 'cancelled' } };
    const replaced = engine.connect(labHost(stopped, { screenId: 'one' }));
    await open(port, { screenId: 'one' });
    expect(await replaced).toMatchObject(cancelled);

    const unwanted = engine.connect(labHost(stopped, { screenId: 'two' }));
    await engine.disconnect('two');
    expect(await unwanted).toMatchObject(cancelled);

    const connecting = engine.connect(labHost(stopped));
    await engine.endSessions();
    expect(await connecting).toMatchObject(cancelled);
  });
});

describe.skipIf(!labWorksHere)('while nobody draws', () => {
  const lazy = createLabEngine({ acknowledge: false });
  let lab: Lab;
  let port: string;
  beforeAll(async () => {
    lab = await openLab();
    port = await lab.start('sshd');
  });
  afterAll(async () => {
    await lazy.engine.close();
    await lab?.close();
  });

  test('a flood waits at the server, Ctrl-C is quick, and other sessions feel nothing', async () => {
    const flooded = await lazy.open(port);
    const other = await lazy.open(port);
    await lazy.shows(other, /\$ $/);
    // The number tells it from those of other tests.
    const flood = `yes 0123456789 ${process.pid}`;
    await lazy.engine.write(flooded, `${flood}\n`);
    await vi.waitFor(() => expect(lazy.output(flooded)).toHaveLength(outputCredit), 10_000);

    const sent = performance.now();
    await lazy.engine.write(other, 'echo $((40+2))\n');
    await lazy.shows(other, /^42/m);
    expect(performance.now() - sent).toBeLessThan(3000);
    expect(lazy.output(flooded)).toHaveLength(outputCredit);

    await lazy.engine.write(flooded, '\x03');
    await expect.poll(() => spawnSync('pgrep', ['-fx', flood]).status).toBe(1);
    lazy.engine.listen('onData', ({ sessionId, data }) =>
      lazy.engine.acknowledgeOutput(sessionId, data.length),
    );
    lazy.engine.acknowledgeOutput(flooded, outputCredit);
    await lazy.shows(flooded, /\^C[^$]*\$ $/);
    // What was under way: the window, and what the server itself had read from the program.
    expect(lazy.output(flooded).length - outputCredit).toBeLessThan(600_000);
  });
});
