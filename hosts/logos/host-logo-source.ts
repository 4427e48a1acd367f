import { type BuiltinHostLogoKey, resolveBuiltinHostLogoKey } from './host-logo-catalog.ts';
import { getSyncedHostLogoURI } from './synced-host-logos.ts';

export type HostLogoSource = { builtin: BuiltinHostLogoKey } | { uri: string };

/**
 * The picture that a host's text stands for: a built-in key, "custom/" and a file name, or the picture itself. Null for
 * anything else. Addresses are never followed: sync and bastion instances could make every device ask any server.
 */
export function resolveHostLogoSource(value = ''): HostLogoSource | null {
  const logo = value.trim();
  if (!logo) return null;
  const builtin = resolveBuiltinHostLogoKey(logo);
  if (builtin) return { builtin };
  const uri = /^custom\//i.test(logo) ? getSyncedHostLogoURI(logo.slice('custom/'.length)) : null;
  if (uri) return { uri };
  if (logo.startsWith('data:image/')) {
    const address = logo.replace(/\s/g, '');
    return !/^data:image\/svg/i.test(address) || isPlainDrawing(address) ? { uri: address } : null;
  }
  const isBareData = logo.length > 64 && /^[a-z0-9+/=\s]+$/i.test(logo);
  return isBareData ? { uri: `data:image/png;base64,${logo.replace(/\s/g, '')}` } : null;
}

const longestDrawing = 30_000;
const plainElements = new Set(
  '?xml !-- !doctype svg title desc defs style g path rect circle ellipse line polyline polygon lineargradient radialgradient stop'.split(
    ' ',
  ),
);

/**
 * Drawings whose parts show other parts again can keep a browser busy for ever, and the list of hosts would do so at each
 * start.
 */
function isPlainDrawing(address: string): boolean {
  const comma = address.indexOf(',');
  const data = address.slice(comma + 1);
  if (data.length > longestDrawing) return false;
  try {
    const text = /;base64$/i.test(address.slice(0, comma)) ? atob(data) : decodeURIComponent(data);
    const elements = [...text.matchAll(/<\/?(!--|[^\s/>]*)/g)];
    return elements.every(([, name = '']) => plainElements.has(name.toLowerCase()));
  } catch {
    return false;
  }
}
