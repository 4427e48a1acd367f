import type { DeviceServices } from '#platform/device-services.ts';
import { observeAppState } from './app-state.ts';
import { createFontRegistry } from './font-registry.ts';
import { fileAddress } from './host-address.ts';
import { isSafari } from './is-safari.ts';
import { createKeyboard } from './keyboard.ts';
import { browserShare } from './share.ts';
import { type AskToOpen, createInAppBrowser } from './windows.ts';

/** What the app draws itself, so that it looks like the rest. */
export interface DrawnServices extends Pick<DeviceServices, 'alerts' | 'pickers'> {
  askToOpen: AskToOpen;
}

export function createBrowserDevice({ alerts, pickers, askToOpen }: DrawnServices): DeviceServices {
  if (!window.visualViewport) throw new Error('This browser is too old.');
  return {
    alerts,
    pickers,
    share: browserShare,
    // A browser can't mark a text as sensitive.
    clipboard: { write: copy },
    // Missing in some browsers.
    haptics: { keyTap: () => void navigator.vibrate?.(10) },
    keyboard: createKeyboard(window.visualViewport),
    fonts: createFontRegistry(),
    inAppBrowser: createInAppBrowser(askToOpen),
    appState: observeAppState(),
    isPhone: isPhone(navigator),
    fileAddress,
  };
}

async function copy(text: string | Promise<string>): Promise<void> {
  if (typeof text === 'string') return navigator.clipboard.writeText(text);
  if (!isSafari) return navigator.clipboard.writeText(await text);
  // It must be told during the tap that a text will come. When none does, its own failure tells why.
  const item = new ClipboardItem({ 'text/plain': text });
  await Promise.all([text, navigator.clipboard.write([item])]);
}

/** Or a tablet. An iPad gives itself out for a Mac, but no Mac can be touched. */
const isPhone = ({ userAgent, maxTouchPoints }: Navigator): boolean =>
  /Android|iPhone|iPad/.test(userAgent) || (userAgent.includes('Macintosh') && maxTouchPoints > 1);
