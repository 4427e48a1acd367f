import { useEffect, useState } from 'react';
import type { BastionSnippet } from '#contract/ssh/bastion.ts';
import { reportError } from '#core/errors/report-error.ts';
import { loadZorvaneSnippets } from '#session/bastion/zorvane-snippets.host.ts';

const none: readonly BastionSnippet[] = [];

/** What the bastion of the session offers. Without an answer the user's own snippets are there all the same. */
export function useBastionSnippets(profileId: string | undefined): readonly BastionSnippet[] {
  const [loaded, setLoaded] = useState({ profileId, snippets: none });
  useEffect(() => {
    if (!profileId) return;
    let isWanted = true;
    loadZorvaneSnippets(profileId).then(
      (snippets) => isWanted && setLoaded({ profileId, snippets }),
      reportError,
    );
    return () => {
      isWanted = false;
    };
  }, [profileId]);
  return loaded.profileId === profileId ? loaded.snippets : none;
}
