import type { KeyboardEvent } from 'react';

/**
 * Whether the key composes a word, as for Chinese: Enter then ends the word and submits nothing. Safari tells of the end of
 * the word before its key, so that there only the key's code says it.
 */
export const belongsToInputMethod = ({ nativeEvent }: Pick<KeyboardEvent, 'nativeEvent'>): boolean =>
  nativeEvent.isComposing || nativeEvent.keyCode === 229;
