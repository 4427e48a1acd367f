import { useCallback, useEffect, useRef, useState } from 'react';
import type { FolderListing } from '#contract/host-services.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { DirectoryQuestion } from './pick-directory.ts';

/** The folder that the picker shows. One that can't be opened leaves the earlier one there, with a message. */
export function useDirectory({ folders, startUri }: DirectoryQuestion) {
  const [directory, setDirectory] = useState<FolderListing | null>(null);
  const [message, setMessage] = useState<string | null>(null);
  const newestRequest = useRef(0);

  const show = useCallback(async (listing: Promise<FolderListing>) => {
    const request = ++newestRequest.current;
    try {
      const next = await listing;
      if (request !== newestRequest.current) return;
      setDirectory(next);
      setMessage(null);
    } catch (error) {
      if (request === newestRequest.current) setMessage(translateError(error));
    }
  }, []);

  useEffect(() => {
    // The folder of the last time may be gone.
    void show(folders.list(startUri).catch(() => folders.list(null)));
  }, [folders, startUri, show]);

  return { directory, message, setMessage, open: (uri: string) => show(folders.list(uri)) };
}
