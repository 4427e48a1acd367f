import { useEffect, useMemo, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import type { AIMentionTarget } from '#hosts/assistant-hosts/ai-mention.ts';
import {
  loadLocalAIMentionTargets,
  zorvaneAIMentionTargets,
} from '#hosts/assistant-hosts/load-mention-targets.ts';
import { useActiveBastion } from '#hosts/use-active-bastion.ts';

/** What can be mentioned of one source. */
interface MentionSource {
  /** Null until it is loaded; what was there before stays meanwhile. */
  targets: AIMentionTarget[] | null;
  error: string | null;
  signIn?: (() => void) | null;
}

interface MentionSources {
  local: MentionSource;
  zorvane: MentionSource;
  /** The name of the instance; null without one. */
  bastionLabel: string | null;
}

/** Loads anew each time that the picker opens. */
export function useMentionTargets(isOpen: boolean): MentionSources {
  const [local, setLocal] = useState<MentionSource>({ targets: null, error: null });
  useEffect(() => {
    if (!isOpen) return;
    let isCurrent = true;
    const show = (now: MentionSource) => isCurrent && setLocal(now);
    loadLocalAIMentionTargets().then(
      (targets) => show({ targets, error: null }),
      (error) => show({ targets: [], error: translateError(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [isOpen]);
  const { bastion, known, signIn } = useActiveBastion(isOpen);
  const targets = useMemo(() => zorvaneAIMentionTargets(bastion, known), [bastion, known]);
  const { error } = known;
  return { local, zorvane: { targets, error, signIn }, bastionLabel: bastion?.label ?? null };
}
