/*
 * Runs the engine's systemd calls against a lab server with a real systemd, through two sessions:
 * an ordinary user whose "sudo" is a script of the lab, and root, who signs in with a key. The
 * tests share that one server and run in order, so those that edit, stop or start demo.service put
 * it back before they finish. The last one adds a journal and a user manager, which would change
 * what the earlier ones see. All are skipped where the lab can't run.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';

const { engine, open, shows } = createLabEngine();

describe.skipIf(!labWorksHere)('systemd', () => {
  let lab: Lab;
  let user: string;
  let root: string;
  beforeAll(async () => {
    lab = await openLab();
    const port = await lab.start('systemd');
    // What the user's shell finds as "sudo": one that wants a password for all but one service.
    mkdirSync(`${lab.folder}/home/bin`);
    // A call that ends in dbus.service prints one journal entry as JSON and succeeds without
    // running anything, which serves both the restart and the log test. Whatever else is asked
    // gets the words of the refusal file on stderr and exit code 1.
    writeFileSync(
      `${lab.folder}/home/bin/sudo`,
      `#!/bin/sh
case "$*" in *dbus.service) echo '{"MESSAGE":"for root only"}'; exit 0;; esac
cat ~/bin/refusal >&2; exit 1`,
    );
    // The helper is a const declared further down, which works because this callback runs only
    // after the whole describe body has been evaluated.
    refuseSudo('sudo: a password is required');
    chmodSync(`${lab.folder}/home/bin/sudo`, 0o755);
    writeFileSync(`${lab.folder}/home/.bashrc`, 'PATH=$HOME/bin:$PATH; LC_ALL=de_DE.UTF-8; echo "Hallo!"\n');
    user = await open(port);
    root = await open(port, {
      username: 'root',
      authMethod: 'privateKey',
      password: null,
      privateKey: readFileSync(`${lab.folder}/keys/ed25519`, 'utf8'),
    });
    // asRoot types into this terminal, so the prompt has to be there first.
    await shows(root, /# $/);
  });
  afterAll(async () => {
    await engine.close();
    await lab?.close();
  });

  const refuseSudo = (words: string) => writeFileSync(`${lab.folder}/home/bin/refusal`, `${words}\n`);

  /** Runs a line in root's terminal. */
  const asRoot = async (line: string) => {
    // The terminal also shows the line as it was typed, where quotes stand between the number and
    // the "!". Only the output of echo has them side by side at the start of a line, so the wait
    // ends when the command is done and not when it is typed.
    const mark = String(Math.random()).slice(2);
    await engine.write(root, `${line}; echo "${mark}"'!'\n`);
    await shows(root, new RegExp(`^${mark}!`, 'm'));
  };
  const overview = () => engine.getSystemdOverview(user);
  const detail = (unit: string, userScope = false) => engine.getSystemdServiceDetail(user, unit, userScope);
  const act = (id: string, ...args: [string, 'start' | 'stop' | 'restart', boolean]) =>
    engine.systemdServiceAction(id, ...args);

  test('lists the services of the system and does to them what the rights allow', async () => {
    const { status, services } = await overview();
    // Any non-empty SystemState counts as available, so the failed unit below doesn't spoil the
    // status.
    expect(status).toMatchObject({ available: true, version: expect.stringMatching(/^\d+$/), errorCode: '' });
    // Origin is "custom" because the unit's file lies outside the folders that isPackaged knows.
    expect(services).toContainEqual({
      name: 'broken.service',
      description: 'Always fails',
      activeState: 'failed',
      subState: 'failed',
      unitFileState: 'static',
      scope: 'system',
      origin: 'custom',
    });

    // All these wordings must lead to the same code and to a command that the user can run
    // himself. The last one equals what beforeAll has set, so later tests find the refusal
    // unchanged.
    for (const words of [
      'sudo: sorry, you must have a tty to run sudo',
      'sudo: a terminal is required to read the password',
      'sudo-rs: interactive authentication is required',
      'sudo: a password is required',
    ]) {
      refuseSudo(words);
      expect(await act(user, 'demo.service', 'stop', false)).toEqual({
        success: false,
        code: 'sudo_password_required',
        terminalCommand: "sudo systemctl stop 'demo.service'",
      });
    }
    expect(await act(user, 'dbus.service', 'restart', false)).toEqual({ success: true });
    // The pid is taken out to be compared after the restart. The two properties below must be
    // absent, not empty: a main process that still runs has no exit status, unlike that of
    // broken.service, which ended with 1.
    const { mainPid, ...before } = await detail('demo.service');
    expect(before).toMatchObject({ activeState: 'active', canStop: true, restartCount: 0 });
    expect(before).not.toHaveProperty('memoryCurrent');
    expect(before).not.toHaveProperty('execMainStatus');
    expect(await detail('broken.service')).toMatchObject({ execMainStatus: 1 });
    expect(await act(root, 'demo.service', 'restart', false)).toEqual({ success: true });
    const after = await detail('demo.service');
    // Another pid proves that the process was really replaced. The start time is in milliseconds,
    // with a minute of tolerance.
    expect(after.mainPid).not.toBe(mainPid);
    expect(Math.abs(after.activeEnterAt - Date.now())).toBeLessThan(60_000);
    expect(await act(root, 'missing.service', 'start', false)).toMatchObject({
      success: false,
      details: { message: expect.stringContaining('not found') },
    });
  });

  test('a service restarts as its changed file says', async () => {
    const { fragmentPath = '' } = await detail('demo.service');
    const unit = Buffer.from(await engine.readSFTPFile(root, fragmentPath), 'base64').toString();
    const write = (text: string) =>
      engine.writeSFTPFile(root, fragmentPath, Buffer.from(text).toString('base64'));
    // systemd goes on with the definition it has loaded until a daemon-reload. So the command
    // offered to the user must contain one, and root's restart must do it unasked, or the
    // description would stay the old one.
    await write(unit.replace(/^Description=.*/m, 'Description=Edited'));
    expect(await act(user, 'demo.service', 'restart', false)).toMatchObject({
      terminalCommand: "sudo systemctl daemon-reload && sudo systemctl restart 'demo.service'",
    });
    expect(await act(root, 'demo.service', 'restart', false)).toEqual({ success: true });
    expect(await detail('demo.service')).toMatchObject({ description: 'Edited', activeState: 'active' });
    // The second restart loads the restored file, so that the next test meets the service as it
    // was.
    await write(unit);
    await act(root, 'demo.service', 'restart', false);
  });

  test('a poll tells the same as a whole look', async () => {
    const { services } = await overview();
    // Each poll is compared with a full overview read right after it, so a state that the poll had
    // merely remembered would fail here.
    const poll = async () => {
      const polled = await engine.getSystemdOverview(user, true);
      expect(polled.services).toEqual((await overview()).services);
      return polled.services.find(({ name }) => name === 'demo.service')?.activeState;
    };
    expect(await poll()).toBe('active');
    await act(root, 'demo.service', 'stop', false);
    expect(await poll()).toBe('inactive');
    // A unit that no earlier look has seen: the comparison within poll() demands that the poll
    // lists it too. It is transient and disappears again once stopped.
    await asRoot('systemd-run --unit=brand-new -p DefaultDependencies=no sleep 99');
    expect(await poll()).toBe('inactive');
    expect((await overview()).services).toHaveLength(services.length + 1);
    await asRoot('systemctl stop brand-new');
    await act(root, 'demo.service', 'start', false);
  });

  // A pattern, an option, a second command, a lone quote, a space, a trailing newline and nothing
  // at all. With %j the last two stay visible in the test's title.
  test.each(['*', '--all', 'demo.service; touch x', "'", 'a b.service', 'demo.service\n', ''])(
    'never takes %j for a service',
    async (unit) => {
      // Root is used because no missing right would stop the command there: the name itself has to
      // be refused. allSettled lets one test check all four calls, as a call that succeeded would
      // have no reason to match.
      const calls = await Promise.allSettled([
        engine.systemdServiceAction(root, unit, 'stop', false),
        engine.getSystemdServiceDetail(root, unit, false),
        engine.getSystemdServiceLogs(root, unit, 9, false),
        engine.getSystemdFollowLogsCommand(root, unit, false),
      ]);
      const refusal = { reason: new Error('No systemd unit has such a name.') };
      expect(calls).toMatchObject(calls.map(() => refusal));
    },
  );

  test("reaches the user's own services, and logs once there is a journal", async () => {
    await expect(engine.getSystemdServiceLogs(user, 'demo.service', 9, false)).rejects.toThrow('no journal');
    mkdirSync(`${lab.folder}/home/.config/systemd/user`, { recursive: true });
    // systemd can't tell about this one, for its letter is no UTF-8, and stops there.
    writeFileSync(
      `${lab.folder}/home/.config/systemd/user/odd.service`,
      '[Service]\nExecStart=/bin/echo "\\344"\n',
    );
    // In sorted order this comes after odd.service, so it is listed only if the script goes on
    // behind the unit at which "show" stops.
    writeFileSync(
      `${lab.folder}/home/.config/systemd/user/own.service`,
      '[Unit]\nDescription=My own\n[Service]\nExecStart=/bin/sh %h/talk\n',
    );
    // String.raw leaves the escapes to the shell's printf. Byte \344 alone is invalid UTF-8, and
    // the sleep keeps the service running for the checks below.
    writeFileSync(`${lab.folder}/home/talk`, String.raw`printf 'first\nb\033[1m\344\n'; sleep 99`);
    // Delegate lets a service manage control groups of its own, as a user manager does. The notify
    // type below makes systemd-run wait until the journal reports that it is ready.
    const run = 'systemd-run -p DefaultDependencies=no -p Delegate=yes';
    // What starts before the journal listens writes nowhere.
    await asRoot(`${run} --service-type=notify --unit=journal /lib/systemd/systemd-journald`);
    await asRoot('mkdir -p /run/user/4242 && chown tester /run/user/4242');
    await asRoot(
      `${run} --unit=user@4242 --uid=tester -E XDG_RUNTIME_DIR=/run/user/4242 /lib/systemd/systemd --user`,
    );

    // The user manager needs a moment to come up; until then `found` is undefined, the expectation
    // throws and waitFor tries again.
    const own = await vi.waitFor(async () => {
      const found = (await overview()).services.find(({ name }) => name === 'own.service');
      expect(found).toMatchObject({ scope: 'user', origin: 'custom', activeState: 'inactive' });
      return found;
    }, 10_000);
    expect(own?.description).toBe('My own');
    // The lab's sudo would refuse this, so success shows that the user scope does without it.
    expect(await act(user, 'own.service', 'start', true)).toEqual({ success: true });
    expect(await detail('own.service', true)).toMatchObject({ subState: 'running' });
    await expect(engine.getSystemdServiceLogs(user, 'own.service', 9, true)).rejects.toThrow(
      'permission denied',
    );
    expect(await engine.getSystemdFollowLogsCommand(user, 'demo.service', false)).toMatchObject({
      command: expect.stringMatching(/^sudo journalctl/),
    });
    await expect(engine.getSystemdServiceLogs(user, 'demo.service', 9, false)).rejects.toThrow(
      'permission denied',
    );
    // This is the line that the lab's sudo prints, so the entry was read by way of sudo.
    expect(await engine.getSystemdServiceLogs(user, 'dbus.service', 9, false)).toMatchObject({
      entries: [{ message: 'for root only' }],
    });

    // The capital X opens the folders without making the journal files executable.
    await asRoot('chmod -R a+rX /run/log/journal');
    const said = await vi.waitFor(async () => {
      const { entries } = await engine.getSystemdServiceLogs(user, 'own.service', 9, true);
      // What systemd says of its start may come before it or after it.
      expect(entries).toHaveLength(3);
      return entries.filter(({ identifier }) => identifier === 'sh');
    });
    // Newest first. The escape sequence survives, while the invalid byte becomes the replacement
    // character.
    expect(said).toMatchObject([
      { message: 'b\x1b[1m\ufffd' },
      { message: 'first', pid: expect.any(Number) },
    ]);
    expect(Math.abs((said[1]?.timestamp ?? 0) - Date.now())).toBeLessThan(300_000);
  });
});
