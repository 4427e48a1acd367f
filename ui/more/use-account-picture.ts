import { useEffect, useState } from 'react';
import { loadAccountPicture } from './account-picture.ts';

/** Undefined until it is there. */
export function useAccountPicture(url: string | undefined): string | undefined {
  const [picture, setPicture] = useState<{ url: string; address: string }>();
  useEffect(() => {
    if (!url) return;
    let isCurrent = true;
    loadAccountPicture(url).then(
      (address) => isCurrent && setPicture({ url, address }),
      () => {}, // the icon stays
    );
    return () => {
      isCurrent = false;
    };
  }, [url]);
  return picture?.url === url ? picture?.address : undefined;
}
