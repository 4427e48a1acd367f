import { useEffect, useState } from 'react';
import type { BastionSnippet } from '#contract/ssh/bastion.ts';
import { reportError } from '#core/errors/report-error.ts';
import { getZorvaneSettings } from '#session/bastion/zorvane-settings.host.ts';
import { loadZorvaneSnippets } from '#session/bastion/zorvane-snippets.ts';

const none: readonly BastionSnippet[] = [];

/** What the bastion of the session offers. Without an answer the user's own snippets are there all the same. */
export function useBastionSnippets(profileId: string | undefined): readonly BastionSnippet[] {
  const [loaded, setLoaded] = useState({ profileId, snippets: none });
  useEffect(() => {
    if (!profileId) return;
    let isWanted = true;
    load(profileId).then((snippets) => isWanted && setLoaded({ profileId, snippets }), reportError);
    return () => {
      isWanted = false;
    };
  }, [profileId]);
  return loaded.profileId === profileId ? loaded.snippets : none;
}

async function load(profileId: string): Promise<readonly BastionSnippet[]> {
  const { profiles } = await getZorvaneSettings();
  const profile = profiles.find(({ id }) => id === profileId);
  return profile ? loadZorvaneSnippets(profile) : none;
}
