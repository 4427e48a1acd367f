import { once } from 'node:events';
import type { Server } from 'node:http';

const lastPort = 65_535;

/** On this machine's own address only. Takes the next free port when the given one is taken; 0 means any. */
export async function listenLocally(server: Server, port: number): Promise<void> {
  for (let candidate = port; ; candidate += 1) {
    server.listen(candidate, '127.0.0.1');
    try {
      await once(server, 'listening');
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE' || candidate === lastPort) throw error;
    }
  }
}
