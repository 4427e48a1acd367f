import type { Downloads } from '#contract/platform/files.ts';
import type { HostConnection } from './host-connection.ts';

export function createDownloads(connection: HostConnection): Downloads {
  return {
    create(url, fileUri, largest, onProgress) {
      const id = crypto.randomUUID();
      return {
        async start() {
          const unlisten = connection.listen(
            'downloads',
            'onProgress',
            ({ id: downloading, ...progress }) => {
              if (downloading === id) onProgress(progress);
            },
          );
          try {
            return await connection.call('downloads', 'start', [id, url, fileUri, largest]);
          } finally {
            unlisten();
          }
        },
        cancel: () => connection.call('downloads', 'cancel', [id]),
      };
    },
  };
}
