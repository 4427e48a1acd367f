import { useMemo } from 'react';
import type { FoldedSections } from '#ui/section-list/section.ts';
import type { AssetSource } from './asset-source.ts';
import { collapsedSectionsKey } from './stored-values.ts';
import { useStoredValue } from './use-stored-value.ts';

/** Null until it is known which ones the user has folded. An instance's folders are its own. */
export function useFoldedSections(source: AssetSource, bastionId: string): FoldedSections | null {
  const [keys, store] = useStoredValue(collapsedSectionsKey, noKeys, isTextList);
  return useMemo(() => {
    if (!keys) return null;
    const folded = new Set(keys);
    const keyOf = (id: string) => (source === 'local' ? `local:${id}` : `zorvane:${bastionId}:${id}`);
    return {
      has: (id) => folded.has(keyOf(id)),
      toggle(id) {
        const key = keyOf(id);
        store(folded.has(key) ? keys.filter((each) => each !== key) : [...keys, key]);
      },
    };
  }, [keys, source, bastionId, store]);
}

const noKeys: string[] = [];

const isTextList = (stored: unknown): stored is string[] =>
  Array.isArray(stored) && stored.every((key) => typeof key === 'string');
