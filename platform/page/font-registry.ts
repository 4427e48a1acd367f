import type { FontRegistry } from '#contract/platform.ts';
import { fileAddress } from './host-address.ts';

export function createFontRegistry(): FontRegistry {
  const families = new Set<string>();
  return {
    has: (family) => families.has(family),
    async register(family, fileUri) {
      const font = new FontFace(family, `url(${JSON.stringify(fileAddress(fileUri))})`);
      document.fonts.add(await font.load());
      families.add(family);
    },
  };
}
