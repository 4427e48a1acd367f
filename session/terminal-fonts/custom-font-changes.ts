import { createSharedSignal } from '#core/shared-signal.ts';

/** The user has imported or deleted a font. */
export const customFontsChanged = createSharedSignal('terminal/fonts');
