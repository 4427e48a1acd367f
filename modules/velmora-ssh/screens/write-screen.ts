import type { Terminal } from '@xterm/headless';

/** What xterm.js 6.0 knows but doesn't offer. The version is pinned, and the tests fail without these. */
interface Core {
  buffers: { normal: Buffer; alt: Buffer; active: Buffer };
  coreService: {
    isCursorHidden: boolean;
    decPrivateModes: { cursorStyle?: keyof typeof cursorStyles; cursorBlink?: boolean };
  };
  coreMouseService: { activeEncoding: string };
  _charsetService: { charset?: Record<string, string> };
  _inputHandler: { _curAttrData: Style; _parser: { currentState: number } };
  _oscLinkService: { getLinkData(id: number): { uri: string } | undefined };
}

interface Buffer {
  x: number;
  y: number;
  ybase: number;
  scrollTop: number;
  scrollBottom: number;
  savedX: number;
  savedY: number;
  savedCurAttrData: Style;
  lines: { length: number; get(line: number): Line | undefined };
}

interface Line {
  length: number;
  isWrapped: boolean;
  loadCell(column: number, cell: Cell): Cell;
}

interface Cell extends Style {
  getCode(): number;
  getChars(): string;
  getWidth(): number;
}

/** Each in the bits of `fg` and `bg`, so that equal ones are found by comparing three numbers. */
interface Style {
  fg: number;
  bg: number;
  /** Left over from another cell where `hasExtendedAttrs` says no. */
  extended: { ext: number; urlId: number };
  hasExtendedAttrs(): number;
  isBold(): number;
  isDim(): number;
  isItalic(): number;
  isBlink(): number;
  isInverse(): number;
  isInvisible(): number;
  isStrikethrough(): number;
  isOverline(): number;
  getUnderlineStyle(): number;
  getFgColorMode(): number;
  getFgColor(): number;
  getBgColorMode(): number;
  getBgColor(): number;
  getUnderlineColorMode(): number;
  getUnderlineColor(): number;
}

const colorModes = { basic: 0x1000000, palette: 0x2000000, rgb: 0x3000000 };
const cursorStyles = { block: 2, underline: 4, bar: 6 };

/** Output that brings a fresh terminal of the same size into the state of this one. `above`: how much of it are older lines. */
export function writeScreen(terminal: Terminal): { text: string; above: number } {
  const core = (terminal as unknown as { _core: Core })._core;
  const { normal, alt, active } = core.buffers;
  const pen = new Pen(core, terminal.buffer.normal.getNullCell() as unknown as Cell);
  pen.lines(normal);
  if (active === alt) {
    pen.savedCursor(normal);
    pen.text += '\x1b[?1049h\x1b[m\x1b[2J\x1b[H';
    pen.style = null;
    pen.lines(alt);
  }
  pen.savedCursor(active);
  pen.text += '\x1b7';

  const { modes, rows } = terminal;
  const top = active.scrollTop;
  if (top > 0 || active.scrollBottom < rows - 1) pen.text += `\x1b[${top + 1};${active.scrollBottom + 1}r`;
  if (modes.originMode) pen.text += '\x1b[?6h';
  pen.cursor(active, active.x, active.y, modes.originMode ? top : 0);
  pen.use(core._inputHandler._curAttrData);

  const { isCursorHidden, decPrivateModes } = core.coreService;
  const { cursorStyle, cursorBlink } = decPrivateModes;
  const { activeEncoding } = core.coreMouseService;
  const mouse = { none: '', x10: '9', vt200: '1000', drag: '1002', any: '1003' }[modes.mouseTrackingMode];
  const further: [unknown, string][] = [
    [modes.applicationCursorKeysMode, '\x1b[?1h'],
    [modes.applicationKeypadMode, '\x1b='],
    [modes.bracketedPasteMode, '\x1b[?2004h'],
    [modes.insertMode, '\x1b[4h'],
    [modes.reverseWraparoundMode, '\x1b[?45h'],
    [modes.sendFocusMode, '\x1b[?1004h'],
    [!modes.wraparoundMode, '\x1b[?7l'],
    [mouse, `\x1b[?${mouse}h`],
    [activeEncoding === 'SGR', '\x1b[?1006h'],
    [activeEncoding === 'SGR_PIXELS', '\x1b[?1016h'],
    [isCursorHidden, '\x1b[?25l'],
    [cursorStyle, `\x1b[${cursorStyles[cursorStyle ?? 'block'] - (cursorBlink ? 1 : 0)} q`],
    [core._charsetService.charset?.q === '─', '\x1b(0'],
  ];
  for (const [isOn, sequence] of further) if (isOn) pen.text += sequence;
  return { text: pen.text, above: pen.above };
}

/** Whether the terminal waits for the end of a sequence. */
export const isWithinSequence = (terminal: Terminal): boolean =>
  (terminal as unknown as { _core: Core })._core._inputHandler._parser.currentState !== 0;

class Pen {
  text = '';
  /** Length of the lines above the screen. What follows them shows the same without them. */
  above = 0;
  /** The last one used; null: the default. */
  style: { fg: number; bg: number; ext: number } | null = null;
  private readonly core: Core;
  /** Reused for each cell that is looked at. */
  private readonly cell: Cell;
  private link = 0;

  constructor(core: Core, cell: Cell) {
    this.core = core;
    this.cell = cell;
  }

  lines({ lines, ybase }: Buffer): void {
    const { cell } = this;
    for (let row = 0; row < lines.length; row++) {
      const line = lines.get(row) as Line;
      const next = row + 1 < lines.length ? lines.get(row + 1) : undefined;
      // The next character wraps by itself when it has no room here.
      const isWrapped = next?.isWrapped && next.loadCell(0, cell).getChars() !== '';
      const isLeftOpen = cell.getWidth() > 1 && line.loadCell(line.length - 1, cell).getCode() === 0;
      const end = isWrapped ? line.length - (isLeftOpen ? 1 : 0) : this.endOf(line);
      for (let column = 0; column < end; column++) {
        line.loadCell(column, cell);
        if (cell.getWidth() === 0) continue;
        this.use(cell);
        this.text += cell.getChars() || ' ';
      }
      if (end < line.length && line.loadCell(end, cell).bg !== 0) {
        this.use(cell);
        this.text += '\x1b[K';
      }
      if (!next || isWrapped) continue;
      // A line that comes into view takes the background of this moment.
      this.use(null);
      this.text += '\r\n';
      if (row < ybase) this.above = this.text.length;
    }
  }

  /** The rest of the line is one blank. */
  private endOf(line: Line): number {
    const { cell } = this;
    const { bg } = line.loadCell(line.length - 1, cell);
    const isBlank = (column: number) => {
      line.loadCell(column, cell);
      return cell.getCode() === 0 && cell.getWidth() === 1 && cell.bg === bg;
    };
    let end = line.length;
    while (end > 0 && isBlank(end - 1)) end--;
    return end;
  }

  savedCursor(buffer: Buffer): void {
    this.cursor(buffer, buffer.savedX, Math.max(0, buffer.savedY - buffer.ybase));
    this.use(buffer.savedCurAttrData);
  }

  cursor({ lines, ybase }: Buffer, x: number, y: number, top = 0): void {
    const line = lines.get(ybase + y);
    this.text += `\x1b[${y + 1 - top};${x + 1}H`;
    if (!line || x < line.length) return;
    // Behind the last column it can only be led by a character.
    const cell = line.loadCell(line.length - 1, this.cell);
    if (cell.getWidth() === 0) {
      line.loadCell(line.length - 2, cell);
      this.text += '\b';
    }
    this.use(cell);
    this.text += cell.getChars() || ' ';
  }

  use(next: Style | null): void {
    const { fg = 0, bg = 0 } = next ?? {};
    const { ext, urlId: link } = next?.hasExtendedAttrs() ? next.extended : { ext: 0, urlId: 0 };
    if (link !== this.link) {
      this.link = link;
      this.text += `\x1b]8;;${this.core._oscLinkService.getLinkData(link)?.uri ?? ''}\x1b\\`;
    }
    const { style } = this;
    if (fg === (style?.fg ?? 0) && bg === (style?.bg ?? 0) && ext === (style?.ext ?? 0)) return;
    this.style = { fg, bg, ext };
    this.text += next ? `\x1b[${codesOf(next).join(';')}m` : '\x1b[m';
  }
}

function codesOf(style: Style): (number | string)[] {
  const underline = style.getUnderlineStyle();
  const flags: [number, number][] = [
    [style.isBold(), 1],
    [style.isDim(), 2],
    [style.isItalic(), 3],
    [style.isBlink(), 5],
    [style.isInverse(), 7],
    [style.isInvisible(), 8],
    [style.isStrikethrough(), 9],
    [style.isOverline(), 53],
  ];
  return [
    0,
    ...flags.flatMap(([isOn, code]) => (isOn ? code : [])),
    ...(underline ? [`4:${underline}`] : []),
    ...colorCodes(style.getFgColorMode(), style.getFgColor(), 30),
    ...colorCodes(style.getBgColorMode(), style.getBgColor(), 40),
    ...(underline ? colorCodes(style.getUnderlineColorMode(), style.getUnderlineColor(), 50) : []),
  ];
}

/** `first` is 30 for the text, 40 for what is behind it and 50 for the line under it. */
function colorCodes(mode: number, color: number, first: 30 | 40 | 50): number[] {
  if (mode === colorModes.rgb) return [first + 8, 2, color >> 16, (color >> 8) & 255, color & 255];
  if (mode === colorModes.palette || (mode === colorModes.basic && first === 50))
    return [first + 8, 5, color];
  if (mode === colorModes.basic) return [color < 8 ? first + color : first + 52 + color];
  return [];
}
