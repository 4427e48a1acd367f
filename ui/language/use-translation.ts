import { useCallback, useSyncExternalStore } from 'react';
import { i18n, type TextValues } from '#core/localization/i18n.ts';
import type { Namespace, TextKey, TextPath } from '#core/localization/text-key.ts';

/** `t` finds the texts of one namespace; the screen is drawn again when the language changes. */
export function useTranslation<Name extends Namespace = 'common'>(namespace?: Name) {
  const language = useSyncExternalStore(i18n.listen, () => i18n.language);
  const t = useCallback(
    // The language is no input of the lookup, but a text kept by its `t` must go when it changes.
    (path: TextPath<Name>, values?: TextValues) => {
      void language;
      return i18n.t(`${namespace ?? 'common'}:${path}` as TextKey, values);
    },
    [namespace, language],
  );
  return { t };
}
