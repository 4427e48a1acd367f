import type { Failure } from '#contract/failure.ts';
import type { Observed } from '#contract/listen.ts';
import type { SFTPDirectoryListing, SFTPEntry } from '#contract/ssh/sftp.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { createObserved } from '#platform/observed.ts';
import { lookAfter } from '#session/look-after.ts';

export interface DirectoryState {
  /** The last one that could be read. */
  listing: SFTPDirectoryListing | null;
  /** The folder that the user has gone to, also while it is still on its way. */
  wantedPath: string;
  loading: 'load' | 'refresh' | null;
  /** The user's text of why the last load has failed. */
  error: string | null;
  /** What is being changed on the server, in the user's words. Nothing else may be started meanwhile. */
  busy: string | null;
  showsHidden: boolean;
}

/** The folder that the browser shows, over one connection. */
export interface RemoteDirectory {
  readonly state: Observed<DirectoryState>;
  /**
   * How it ends stands in the state. Of two loads the later one counts. The path may also name a file: then its
   * folder is shown, and the file is the answer.
   */
  load(path: string, kind?: 'load' | 'refresh'): Promise<SFTPEntry | null>;
  refresh(): Promise<void>;
  /** Rejects only when the change itself has failed: whether the new listing comes is told with the listing. */
  change(label: string, run: () => Promise<void>): Promise<void>;
  toggleHidden(): void;
}

interface RemoteDirectoryOptions {
  startPath: string;
  showsHidden: boolean;
  list: (path: string) => Promise<SFTPDirectoryListing>;
}

export function createRemoteDirectory({
  startPath,
  showsHidden,
  list,
}: RemoteDirectoryOptions): RemoteDirectory {
  const state = createObserved<DirectoryState>({
    listing: null,
    wantedPath: startPath,
    loading: null,
    error: null,
    busy: null,
    showsHidden,
  });
  const update = (changes: Partial<DirectoryState>) => state.set({ ...state.get(), ...changes });
  let newestLoad = 0;

  const directory: RemoteDirectory = {
    state,
    async load(path, kind = 'load') {
      const load = ++newestLoad;
      update({ wantedPath: path, loading: kind, error: null });
      try {
        const { listing, file } = await find(path);
        if (load !== newestLoad) return null;
        update({ listing, wantedPath: listing.path, loading: null });
        return file;
      } catch (error) {
        if (load !== newestLoad) return null;
        const wantedPath = state.get().listing?.path ?? startPath;
        update({ wantedPath, error: translateError(error), loading: null });
        return null;
      }
    },
    async refresh() {
      await directory.load(state.get().wantedPath, state.get().loading ?? 'refresh');
    },
    async change(label, run) {
      update({ busy: label });
      try {
        await lookAfter(run, directory.refresh);
      } finally {
        update({ busy: null });
      }
    },
    toggleHidden: () => update({ showsHidden: !state.get().showsHidden }),
  };
  return directory;

  async function find(path: string): Promise<{ listing: SFTPDirectoryListing; file: SFTPEntry | null }> {
    try {
      return { listing: await list(path), file: null };
    } catch (error) {
      const [, folder, name] = /^(.*\/)([^/]+)$/.exec(path) ?? [];
      if ((error as Failure).code !== 'ENOTDIR' || !folder) throw error;
      const listing = await list(folder);
      const file = listing.entries.find((entry) => entry.name === name && !entry.isDir);
      if (!file) throw error;
      return { listing, file };
    }
  }
}
