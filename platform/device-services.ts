import type { Platform } from '#contract/platform.ts';

/** What only a page has. `page/browser-device.ts` is the browser's, `no-page.ts` that of tests and background work. */
export interface DeviceServices
  extends Pick<
    Platform,
    | 'alerts'
    | 'pickers'
    | 'share'
    | 'clipboard'
    | 'haptics'
    | 'keyboard'
    | 'fonts'
    | 'inAppBrowser'
    | 'appState'
  > {
  isPhone: boolean;
  /** Where a page can load one of the app's files from. */
  fileAddress(uri: string): string;
}
