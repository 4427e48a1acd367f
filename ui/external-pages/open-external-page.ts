import { platform } from '#platform/platform.ts';

/** Shows a web page over the app. Resolves when the user comes back, rejects when it can't be opened. */
export const openExternalPage = (address: string): Promise<void> => platform().inAppBrowser.open(address);
