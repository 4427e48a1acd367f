import { Worker } from 'node:worker_threads';
import { failureWords } from '#contract/failure.ts';
import type { RemoteFolder } from './folder-place.ts';

type Operation = Exclude<keyof RemoteFolder, 'close'>;

export interface FolderRequest {
  id: number;
  operation: Operation;
  args: unknown[];
}

export interface FolderAnswer {
  id: number;
  result?: unknown;
  failure?: { message: string; facts: object };
}

/**
 * A folder whose library reads and decrypts in one go what the server sends, however much that is. In a thread of its
 * own, which ends with the connection, it holds up nobody else.
 */
export function openFolderBeside(file: URL, config: object): RemoteFolder {
  let worker: Worker | null = null;
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let count = 0;

  function start(): Worker {
    const started = new Worker(file, { workerData: config, resourceLimits: { maxOldGenerationSizeMb: 256 } });
    started.unref();
    started
      .on('message', ({ id, result, failure }: FolderAnswer) => {
        const call = waiting.get(id);
        waiting.delete(id);
        if (failure) call?.reject(Object.assign(new Error(failure.message), failure.facts));
        // Buffers arrive as plain bytes.
        else call?.resolve(result instanceof Uint8Array ? Buffer.from(result) : result);
      })
      .on('error', () => {})
      .on('exit', () => worker === started && end());
    return started;
  }

  function end(): void {
    worker?.terminate();
    worker = null;
    for (const { reject } of waiting.values()) reject(new Error(failureWords.connectionClosed));
    waiting.clear();
  }

  const call =
    <Name extends Operation>(operation: Name) =>
    (...args: Parameters<Required<RemoteFolder>[Name]>) => {
      const answer = Promise.withResolvers<unknown>();
      const id = count++;
      waiting.set(id, answer);
      worker ??= start();
      worker.postMessage({ id, operation, args } satisfies FolderRequest);
      return answer.promise as ReturnType<Required<RemoteFolder>[Name]>;
    };

  return {
    list: call('list'),
    read: call('read'),
    write: call('write'),
    makeFolder: call('makeFolder'),
    replace: call('replace'),
    rename: call('rename'),
    remove: call('remove'),
    removeFolder: call('removeFolder'),
    stamp: call('stamp'),
    findFolder: call('findFolder'),
    close: end,
  };
}
