const longestDrawing = 30_000;
const plainElements = new Set(
  '?xml !-- !doctype svg title desc defs style g path rect circle ellipse line polyline polygon lineargradient radialgradient stop'.split(
    ' ',
  ),
);

/**
 * Drawings (SVG) whose parts show other parts again can keep a browser busy for ever, and the list of hosts would do so at
 * each start.
 */
export const isPlainDrawing = (text: string): boolean =>
  text.length <= longestDrawing &&
  [...text.matchAll(/<\/?(!--|[^\s/>]*)/g)].every(([, name = '']) => plainElements.has(name.toLowerCase()));
