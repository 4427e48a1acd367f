import { expect, test, vi } from 'vitest';
import type { SFTPDirectoryListing, SFTPEntry } from '#contract/ssh/sftp.ts';
import { createRemoteDirectory } from './remote-directory.ts';

/** A server whose answers come when the test says so. */
function openDirectory() {
  const asked: { path: string; answer: PromiseWithResolvers<SFTPDirectoryListing> }[] = [];
  const directory = createRemoteDirectory({
    startPath: '~',
    showsHidden: false,
    list(path) {
      const answer = Promise.withResolvers<SFTPDirectoryListing>();
      asked.push({ path, answer });
      return answer.promise;
    },
  });
  const found = (path: string) => ({ path, entries: [] });
  return { directory, asked, found, now: directory.state.get };
}

test('of two loads the later one counts, whichever answers first', async () => {
  const { directory, asked, found, now } = openDirectory();
  const loads = [directory.load('/one'), directory.load('/two')];
  asked[1]?.answer.resolve(found('/two'));
  await loads[1];
  asked[0]?.answer.reject(new Error('too late'));
  await loads[0];
  expect(now()).toMatchObject({ listing: { path: '/two' }, error: null, loading: null });
});

test('an upload that ends brings nobody back from the way to another folder', async () => {
  const { directory, asked, found, now } = openDirectory();
  const first = directory.load('~');
  asked[0]?.answer.resolve(found('/home/u'));
  await first;
  directory.load('/far');
  expect(now()).toMatchObject({ listing: { path: '/home/u' }, wantedPath: '/far' });
  const refresh = directory.refresh();
  expect(asked.map(({ path }) => path)).toEqual(['~', '/far', '/far']);
  asked[2]?.answer.resolve(found('/far'));
  await refresh;
  expect(now().listing?.path).toBe('/far');
});

test('the path of a file leads to its folder and names the file', async () => {
  const { directory, asked, now } = openDirectory();
  const load = directory.load('~/shop/shop.conf');
  asked[0]?.answer.reject(Object.assign(new Error('not a directory'), { code: 'ENOTDIR' }));
  await vi.waitFor(() => expect(asked[1]?.path).toBe('~/shop/'));
  const file = { name: 'shop.conf', path: '/home/u/shop/shop.conf', isDir: false };
  asked[1]?.answer.resolve({ path: '/home/u/shop', entries: [file as SFTPEntry] });
  expect(await load).toBe(file);
  expect(now()).toMatchObject({ listing: { path: '/home/u/shop' }, error: null, loading: null });
});

test('a change fails only when it fails, and the list is fresh in either case', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { directory, asked, now } = openDirectory();
  const change = directory.change('Deleting a', async () => {});
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(now().busy).toBe('Deleting a');
  asked[0]?.answer.reject(new Error('no list'));
  await change;
  expect(now()).toMatchObject({ busy: null, error: 'no list' });

  const failing = directory.change('Deleting b', () => Promise.reject(new Error('half done')));
  // The host may be away: why it has failed doesn't wait for the new listing.
  await expect(failing).rejects.toThrow('half done');
  expect(now().busy).toBe(null);
  asked[1]?.answer.resolve({ path: '/', entries: [] });
  await vi.waitFor(() => expect(now()).toMatchObject({ error: null, listing: { path: '/' } }));
});
