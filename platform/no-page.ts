import type { DeviceServices } from './device-services.ts';
import { createObserved } from './observed.ts';

/** For tests and background work: nobody is there to ask. Tests give what they need of a page as `present`. */
export function withoutPage(present: Partial<DeviceServices> = {}): DeviceServices {
  const fonts = new Set<string>();
  return {
    alerts: { show: async () => null },
    pickers: {
      pickDocuments: async () => null,
      pickFiles: async () => [],
      pickDirectory: () => Promise.reject(new Error('cancelled')),
    },
    share: { text: needPage, file: needPage },
    clipboard: { write: needPage },
    haptics: { keyTap() {} },
    keyboard: { frame: createObserved(null), dismiss() {} },
    fonts: {
      has: (family) => fonts.has(family),
      register: async (family) => void fonts.add(family),
    },
    inAppBrowser: { open: needPage },
    appState: createObserved('background'),
    isPhone: false,
    fileAddress: (uri) => uri,
    ...present,
  };
}

async function needPage(): Promise<never> {
  throw new Error('This needs an open page.');
}
