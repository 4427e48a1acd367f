// Draws `logos/`: `npm run logos`. Every mark stands on a tile of its own colour, so that it shows on light and on dark.
// The brands' marks come from Simple Icons (CC0; Debian's is CC BY-SA 3.0, Rocky Linux's CC BY-SA 4.0).

import { writeFile } from 'node:fs/promises';
import { Box, Boxes, Cpu, Database, type LucideIcon, ShipWheel } from 'lucide-react';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import * as brands from 'simple-icons';
import { type BuiltinHostLogoKey, builtinHostLogoOptions } from '#hosts/logos/host-logo-catalog.ts';

/**
 * The loop at the end puts the three parts together: `tile` fills the rounded square, `ink` is the
 * fill of the group around the mark and falls back to white, and `mark` is SVG markup that goes
 * into the file as it is.
 */
interface Drawing {
  tile: string;
  /** The colour of the mark. */
  ink?: string;
  /** In a box of 24. */
  mark: string;
}

/**
 * The overrides are spread last, so they win over the brand's own colour. `alinux` thus keeps the
 * path of its brand but gets the tile `#2b3440` and an orange mark. The path has no fill of its
 * own and takes `ink` from the group around it.
 */
const brand = ({ path, hex }: brands.SimpleIcon, colours: Partial<Drawing> = {}): Drawing => ({
  tile: `#${hex}`,
  mark: `<path d="${path}"/>`,
  ...colours,
});

/** For brands without an open mark that can be read at this size. */
const letters = (text: string, tile: string): Drawing => ({
  tile,
  mark: writing(text, { size: text.length < 3 ? 19 : 13, y: 12 }),
});

/**
 * The letter is filled with the colour of the tile, so it looks cut out of the cloud. It sits at
 * 14.5 instead of 12 because the body of the cloud lies in the lower part of the box.
 */
const cloud = (letter: string, tile: string): Drawing => ({
  tile,
  mark:
    '<path d="M6.5 21A6.5 6.5 0 0 1 5 8.2a7.5 7.5 0 0 1 14.6 2.3A5.3 5.3 0 0 1 18.7 21z"/>' +
    `<g fill="${tile}">${writing(letter, { size: 11, y: 14.5 })}</g>`,
});

/**
 * These icons are drawn with strokes, which `ink` doesn't reach, as it sets only a fill. So the
 * white has to be given here.
 */
const symbol = (icon: LucideIcon, tile: string): Drawing => ({
  tile,
  mark: renderToStaticMarkup(createElement(icon, { color: '#fff', strokeWidth: 2.2 })),
});

/**
 * `dy` moves the baseline down from `y`, by 6.84 at size 19, so that the letters stand around that
 * height. This constant must stay above `drawings`, whose entries call it while the table is
 * built.
 */
const writing = (text: string, { size, y }: { size: number; y: number }) =>
  `<text x="12" y="${y}" dy=".36em" text-anchor="middle" font-family="Inter, system-ui, sans-serif" font-weight="800" font-size="${size}">${text}</text>`;

/**
 * The `Record` type makes the compiler ask for a drawing for each key of the catalog.
 */
const drawings: Record<BuiltinHostLogoKey, Drawing> = {
  alinux: brand(brands.siAlibabacloud, { tile: '#2b3440', ink: '#ff7d1f' }),
  aliyun: brand(brands.siAlibabacloud),
  alpine: brand(brands.siAlpinelinux),
  amzn: letters('AWS', '#c45500'),
  apple: brand(brands.siApple),
  arch: brand(brands.siArchlinux),
  armbian: symbol(Cpu, '#b3262e'),
  bytebase: symbol(Database, '#4f46e5'),
  centos: brand(brands.siCentos),
  cloudcone: cloud('C', '#1d6fd1'),
  cloudflare: brand(brands.siCloudflare),
  cmcc: letters('CM', '#0077b8'),
  ct: letters('CT', '#0a4ea2'),
  ctyun: cloud('T', '#0a4ea2'),
  cu: letters('CU', '#d0101c'),
  debian: brand(brands.siDebian),
  dsm: letters('DSM', '#3d4a5c'),
  esxi: letters('ESX', '#4c6b2f'),
  fedora: brand(brands.siFedora, { tile: '#294172' }),
  gcloud: brand(brands.siGooglecloud),
  gcore: brand(brands.siGcore),
  ggy: letters('GGY', '#0f766e'),
  'ggy-icon': letters('G', '#0f766e'),
  kali: brand(brands.siKalilinux, { tile: '#2a3f57' }),
  linux: brand(brands.siLinux, { ink: '#1a1a1a' }),
  mikrotik: brand(brands.siMikrotik),
  opencloud: cloud('O', '#0d8a9e'),
  opensuse: brand(brands.siOpensuse, { tile: '#4f8a12' }),
  openwrt: brand(brands.siOpenwrt, { tile: '#0083a8' }),
  pfsense: brand(brands.siPfsense, { tile: '#2f4a7c' }),
  pve: brand(brands.siProxmox),
  qcloud: cloud('Q', '#006eff'),
  qnap: letters('Q', '#0c2e82'),
  redhat: brand(brands.siRedhat),
  rocky: brand(brands.siRockylinux, { tile: '#0b8f61' }),
  synology: letters('S', '#3d4a5c'),
  ubuntu: brand(brands.siUbuntu),
  ucloud: cloud('U', '#2747d9'),
  unraid: brand(brands.siUnraid),
  vm: symbol(Box, '#52606d'),
  vmb: symbol(Boxes, '#52606d'),
  vmw: letters('vm', '#607078'),
  vultr: brand(brands.siVultr),
  vyos: letters('Vy', '#b45309'),
  wheel: symbol(ShipWheel, '#7c3aed'),
  win11: letters('11', '#0067c0'),
  win7: letters('7', '#0067c0'),
  windows: {
    tile: '#0067c0',
    mark: '<path d="M2 2h9.4v9.4H2zM12.6 2H22v9.4h-9.4zM2 12.6h9.4V22H2zM12.6 12.6H22V22h-9.4z"/>',
  },
  zenlayer: letters('Z', '#1f5fbf'),
};

for (const { key, label } of builtinHostLogoOptions) {
  const { tile, ink = '#fff', mark } = drawings[key];
  // The mark's box of 24 is moved by 6 to stand in the middle of the 36 wide tile: 6 + 24 + 6.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 36 36"><title>${label}</title><rect width="36" height="36" rx="9.6" fill="${tile}"/><g transform="translate(6 6)" fill="${ink}">${mark}</g></svg>\n`;
  // The path is taken from this module, not from the working directory. The folder must exist
  // already, and an older file with the same key is overwritten.
  await writeFile(new URL(`./logos/${key}.svg`, import.meta.url), svg);
}
