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
  if (logo.startsWith('data:image/')) return { uri: logo.replace(/\s/g, '') };
  const isBareData = logo.length > 64 && /^[a-z0-9+/=\s]+$/i.test(logo);
  return isBareData ? { uri: `data:image/png;base64,${logo.replace(/\s/g, '')}` } : null;
}
