/** What small text needs against its ground, by the common rules for accessible pages. */
const enough = 4.5;
/** What must be read, but stand back behind the rest. */
const enoughForFaint = 3;
const steps = 20;

/** The colour, as much lighter or darker as it takes to be read on that ground. Both are "#rrggbb", which may go on. */
export function readableColor(color: string, ground: string, least = enough): string {
  const ink = contrast('#ffffff', ground) > contrast('#000000', ground) ? '#ffffff' : '#000000';
  for (let step = 0; step < steps; step++) {
    const mixed = tint(ink, step / steps, color);
    if (contrast(mixed, ground) >= least) return mixed;
  }
  return ink;
}

/** Half way from the colour to its ground, or less where that could hardly be read. */
export function faintColor(color: string, ground: string): string {
  for (let step = steps / 2; step < steps; step++) {
    const mixed = tint(color, step / steps, ground);
    if (contrast(mixed, ground) >= enoughForFaint) return mixed;
  }
  return readableColor(color, ground, enoughForFaint);
}

/** So much of the first colour over the second. */
export function tint(color: string, share: number, ground: string): string {
  const below = channelsOf(ground);
  const mixed = channelsOf(color).map((channel, index) => {
    const value = channel * share + (below[index] as number) * (1 - share);
    return Math.round(value).toString(16).padStart(2, '0');
  });
  return `#${mixed.join('')}`;
}

/** From 1 to 21. */
export function contrast(color: string, ground: string): number {
  const [one, other] = [luminance(color), luminance(ground)];
  return (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05);
}

function luminance(color: string): number {
  const [red, green, blue] = channelsOf(color).map((channel) => {
    const part = channel / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function channelsOf(color: string): number[] {
  const value = Number.parseInt(color.slice(1, 7), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}
