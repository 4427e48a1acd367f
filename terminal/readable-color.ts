type Channels = readonly [red: number, green: number, blue: number];

/** What small text needs against its ground, by the common rules for accessible pages. */
const enough = 4.5;
const steps = 20;

/** The colour, as much lighter or darker as it takes to be read on that ground. Both are "#rrggbb", which may go on. */
export function readableColor(color: string, ground: string): string {
  const [from, on] = [channelsOf(color), channelsOf(ground)];
  const ink: Channels =
    contrastOf([255, 255, 255], on) > contrastOf([0, 0, 0], on) ? [255, 255, 255] : [0, 0, 0];
  for (let step = 0; step < steps; step++) {
    const mixed = mix(ink, from, step / steps);
    if (contrastOf(mixed, on) >= enough) return toHex(mixed);
  }
  return toHex(ink);
}

/** So much of the first colour over the second. */
export const tint = (color: string, share: number, ground: string): string =>
  toHex(mix(channelsOf(color), channelsOf(ground), share));

const mix = (color: Channels, ground: Channels, share: number): Channels => [
  color[0] * share + ground[0] * (1 - share),
  color[1] * share + ground[1] * (1 - share),
  color[2] * share + ground[2] * (1 - share),
];

function channelsOf(color: string): Channels {
  const value = Number.parseInt(color.slice(1, 7), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/** From 1 to 21. */
export function contrast(color: string, ground: string): number {
  return contrastOf(channelsOf(color), channelsOf(ground));
}

const toHex = (channels: Channels): string =>
  `#${channels.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`;

function contrastOf(one: Channels, other: Channels): number {
  const [lighter, darker] = [luminance(one), luminance(other)].sort((a, b) => b - a) as [number, number];
  return (lighter + 0.05) / (darker + 0.05);
}

function luminance(channels: Channels): number {
  const [red, green, blue] = channels.map((channel) => {
    const part = channel / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
