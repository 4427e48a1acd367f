import { useEffect, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import type { AIMentionTarget } from '#hosts/assistant-hosts/ai-mention.ts';
import {
  loadLocalAIMentionTargets,
  loadZorvaneAIMentionTargets,
} from '#hosts/assistant-hosts/load-mention-targets.ts';
import { activeBastion } from '#hosts/bastion.ts';

/** What can be mentioned of one source. */
interface MentionSource {
  /** Null until it is loaded; what was there before stays meanwhile. */
  targets: AIMentionTarget[] | null;
  error: string | null;
}

interface MentionSources {
  local: MentionSource;
  zorvane: MentionSource;
  /** The name of the instance; null without one. */
  bastionLabel: string | null;
}

const unknown: MentionSource = { targets: null, error: null };

/** Loads anew each time that the picker opens. */
export function useMentionTargets(isOpen: boolean): MentionSources {
  const [sources, setSources] = useState<MentionSources>({
    local: unknown,
    zorvane: unknown,
    bastionLabel: null,
  });
  useEffect(() => {
    if (!isOpen) return;
    let isCurrent = true;
    const show = (changes: Partial<MentionSources>) =>
      isCurrent && setSources((before) => ({ ...before, ...changes }));
    const load = (name: 'local' | 'zorvane', read: () => Promise<AIMentionTarget[]>) =>
      read().then(
        (targets) => show({ [name]: { targets, error: null } }),
        (error) => show({ [name]: { targets: [], error: translateError(error) } }),
      );
    void load('local', loadLocalAIMentionTargets);
    void load('zorvane', loadZorvaneAIMentionTargets);
    activeBastion().then(
      (bastion) => show({ bastionLabel: bastion?.label ?? null }),
      () => show({ bastionLabel: null }),
    );
    return () => {
      isCurrent = false;
    };
  }, [isOpen]);
  return sources;
}
