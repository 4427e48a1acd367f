/*
 * Runs the session manager's tmux calls against a live server, and is skipped where the lab
 * doesn't work. The first test follows one terminal's target through attaching, renaming,
 * detaching and killing, whether done by the app or typed into the terminal. The second counts
 * native list calls to pin down how the list is cached. Both share one set of lab sessions but
 * open their own connection.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { labWorksHere } from '#lab/lab.ts';
import { type LabSessions, startLabSessions } from '#lab/lab-sessions.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';

describe.runIf(labWorksHere)('tmux on a real server', () => {
  let sessions: LabSessions;
  let manager: LabSessions['manager'];

  beforeAll(async () => {
    vi.spyOn(console, 'info').mockReturnValue();
    sessions = await startLabSessions();
    manager = sessions.manager;
  });
  afterAll(async () => {
    await sessions.destroyAll();
    await sessions.close();
  });

  test('terminals follow what is done to the tmux session that they show', async () => {
    const id = await sessions.connect();
    const target = () => manager.getSession(id)?.target;
    const find = async (name: string) => {
      const { sessions: found } = await manager.listTmuxSessions(id);
      return found.find((each) => each.name === name) ?? { id: '', name: 'none' };
    };
    // A space, a leading dash and 65 characters each break the name rule, which is checked before
    // the server is asked.
    for (const name of ['two words', '-a', 'x'.repeat(65)]) {
      await expect(manager.createTmuxSession(id, name)).rejects.toThrow('errors:ssh.sessionName');
    }
    // The spaces around the name are trimmed, so it is found as "work" below. Creating doesn't
    // attach, hence the target is still the shell.
    await manager.createTmuxSession(id, ' work ');
    expect(target()).toEqual({ kind: 'shell' });
    await manager.attachTmuxSession(id, await find('work'));
    expect(target()).toEqual({ kind: 'tmux', remoteSessionName: 'work' });
    await manager.renameTmuxSession(id, await find('work'), 'play');
    expect(target()).toEqual({ kind: 'tmux', remoteSessionName: 'play' });
    await manager.exitTmuxSession(id);
    expect(target()).toEqual({ kind: 'shell' });
    await manager.attachTmuxSession(id, await find('play'));
    // Ctrl-B and d, the default tmux keys for detaching. The target changes once the engine
    // reports it, so the test has to wait.
    await manager.write(id, '\x02d');
    await vi.waitFor(() => expect(target()).toEqual({ kind: 'shell' }), 10_000);
    await manager.write(id, 'tmux attach -t play\n');
    // A typed attach is noticed when a new list arrives; without force, one younger than three
    // seconds would be reused and the target would stay the shell.
    await vi.waitFor(async () => {
      await manager.listTmuxSessions(id, { force: true });
      expect(target()).toEqual({ kind: 'tmux', remoteSessionName: 'play' });
    }, 10_000);
    await manager.killTmuxSession(id, await find('play'));
    expect(target()).toEqual({ kind: 'shell' });
  });

  test('the server is asked once for several looks at the list, and again after a change', async () => {
    const id = await sessions.connect();
    const ask = vi.spyOn(getVelmoraNativeModule(), 'listTmuxSessions');
    // The second call joins the request that the first has just started, even with force, so the
    // server is asked once.
    await Promise.all([manager.listTmuxSessions(id), manager.listTmuxSessions(id, { force: true })]);
    await manager.listTmuxSessions(id);
    expect(ask).toHaveBeenCalledTimes(1);
    await manager.listTmuxSessions(id, { force: true });
    expect(ask).toHaveBeenCalledTimes(2);
    // A list that was asked for before the change may lack it.
    const early = manager.listTmuxSessions(id, { force: true });
    await manager.createTmuxSession(id, 'new');
    expect((await manager.listTmuxSessions(id)).sessions).toMatchObject([{ name: 'new' }]);
    // Two calls from before, the early one, and one more because creating has dropped the early
    // list from the cache.
    expect(ask).toHaveBeenCalledTimes(4);
    await early;
  });
});
