import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import { serveLink } from './linked-host.ts';

export interface HostApart {
  pid: number;
  /** Another page comes: the former one is the app no longer. */
  openPage(): Promise<LinkedHost>;
  stop(): Promise<void>;
}

/** A host in a process of its own, as users have it: neither its time nor its memory is ours. */
export async function startHostApart(): Promise<HostApart> {
  const host = spawn(
    process.execPath,
    ['--disable-warning=ExperimentalWarning', fileURLToPath(import.meta.url)],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  const [url] = await once(host.stdout, 'data');
  return {
    pid: host.pid as number,
    openPage: () => connectToHost({ url: String(url).trim() }),
    async stop() {
      host.kill();
      await once(host, 'exit');
    },
  };
}

if (import.meta.main) {
  const { url, close } = await serveLink();
  console.log(url);
  process.once('SIGTERM', () => close().finally(() => process.exit()));
}
