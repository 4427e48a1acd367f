import { formatMoment } from '#core/localization/format-moment.ts';

/**
 * A moment in what a terminal shows, which outlives pages and travels to other zones. So it stands there as a number behind a
 * link, and each page writes it in its own zone. As that may be longer, it has to end its line.
 */
export const momentInTerminal = (time: number): string =>
  `\x1b]8;;moment:${time}\x1b\\${new Date(time).toISOString()}\x1b]8;;\x1b\\`;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they frame the link. A terminal underlines it.
const moment = /\x1b\]8;;moment:(\d+)\x1b\\(?:\x1b\[[\d:;]*m)?[^\x1b]*\x1b\]8;;\x1b\\/g;

export const writeMoments = (text: string): string =>
  text.replace(moment, (_, time) => formatMoment(Number(time)));
