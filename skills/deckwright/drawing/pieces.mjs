// What the charts share, so that they look like the pages of one deck.
import { group, line, lines, path, polygon, polyline, rect, text, writePage } from './svg.mjs';

export const WHITE = '#FFFFFF';
export const SURFACE = '#F3F6F9';
export const NAVY = '#16324F';
export const ACCENT = '#D9622B';
export const BLUE = '#3D7EA6';
export const PALE = '#A9C6D9';
export const BORDER = '#D9E0E7';
export const MUTED = '#5B6875';
const INK = '#1C2733';

export const BODY = { size: 20, fill: INK };
export const LABEL = { size: 18, fill: INK };
export const QUIET = { size: 16, fill: MUTED };
export const VALUE = { size: 18, fill: INK, bold: true };
export const HEADING = { size: 22, fill: NAVY, bold: true };

export const centred = (style, fill = style.fill) => ({ ...style, fill, anchor: 'middle' });
export const flushRight = (style, fill = style.fill) => ({ ...style, fill, anchor: 'end' });
export const inColour = (style, fill) => ({ ...style, fill });

export const sum = (numbers) => numbers.reduce((total, number) => total + number, 0);
export const signed = (number) => (number > 0 ? `+${number}` : `−${-number}`);

/** For each number, the sum of those before it. */
export const offsets = (numbers) => numbers.map((_, index) => sum(numbers.slice(0, index)));

/** The point at a share of a full turn, clockwise from the top. */
export function around([x, y], radius, turn) {
  return [x + radius * Math.sin(2 * Math.PI * turn), y - radius * Math.cos(2 * Math.PI * turn)];
}

export function ringPart(centre, [inner, outer], [from, to], fill) {
  const isLarge = Number(to - from > 0.5);
  const arc = (radius, sweep, turn) => ['A', radius, radius, 0, isLarge, sweep, around(centre, radius, turn)];
  const back = inner ? arc(inner, 0, from) : [];
  return path(['M', around(centre, outer, from), arc(outer, 1, to), 'L', around(centre, inner, to), back, 'Z'], fill);
}

/** A line through the points, with a head at the last. */
export function arrow(points, colour = MUTED) {
  const [[fromX, fromY], [x, y]] = points.slice(-2);
  const length = Math.hypot(x - fromX, y - fromY);
  const [dx, dy] = [(x - fromX) / length, (y - fromY) / length];
  const base = (side) => [x - 12 * dx + side * dy, y - 12 * dy - side * dx];
  return [polyline([...points.slice(0, -1), base(0)], colour, 2), polygon([[x, y], base(6), base(-6)], colour)];
}

/** A box around a centre, with one or more lines in its middle. */
export function card([x, y], [width, height], words, fill = SURFACE) {
  const rows = [words].flat();
  const style = centred(BODY, [SURFACE, PALE, WHITE].includes(fill) ? INK : WHITE);
  return [
    rect(x - width / 2, y - height / 2, width, height, fill, { rx: 8 }),
    lines(x, y + 7 - (rows.length - 1) * 15, rows, style),
  ];
}

export function legend(entries, left = 64) {
  const places = offsets(entries.map(([name]) => name.length * 16 + 52));
  const entry = ([name, fill], index) => [
    rect(left + places[index], 156, 14, 14, fill),
    text(left + places[index] + 22, 169, name, QUIET),
  ];
  return group('Legend', entries.map(entry));
}

export const PLOT = { left: 120, right: 860, top: 200, bottom: 600 };

/** The upright axis of the plot, from 0 to `max`: where a value lies, and the grid that shows it. */
export function valueAxis(max, step, unit = '') {
  const y = (value) => PLOT.bottom - (value / max) * (PLOT.bottom - PLOT.top);
  const ticks = Array.from({ length: max / step + 1 }, (_, index) => index * step);
  const rules = ticks.map((tick) => line(PLOT.left, y(tick), PLOT.right, y(tick), BORDER));
  const numbers = ticks.map((tick) => text(PLOT.left - 12, y(tick) + 6, tick + unit, flushRight(QUIET)));
  return { y, grid: [group('Grid', rules), group('Scale', numbers)] };
}

/** The flat axis of the plot, in equal slots: where the middle of each lies, and their names. */
export function categoryAxis(names, { left = PLOT.left, right = PLOT.right } = {}) {
  const x = (index) => left + ((index + 0.5) * (right - left)) / names.length;
  const labels = names.map((name, index) => text(x(index), PLOT.bottom + 30, name, centred(LABEL)));
  return { x, axis: [line(left, PLOT.bottom, right, PLOT.bottom, MUTED), group('Categories', labels)] };
}

/** Each of the rows drawn by `draw`, as one group. */
export const each = (comment, rows, draw) => group(comment, rows.map(draw));

/** The panel beside a chart: its one figure, what that is, and two remarks, whose lines are parted by "|". */
function readingPanel([figure, meaning, ...remarks]) {
  const remark = (words, index) => [
    line(936, 318 + index * 152, 1192, 318 + index * 152, BORDER),
    text(936, 360 + index * 152, ['原因', '建议'][index], inColour(VALUE, BLUE)),
    lines(936, 396 + index * 152, words.split('|'), BODY),
  ];
  return group(
    'What it means',
    rect(912, 150, 304, 490, SURFACE, { rx: 8 }),
    text(936, 236, figure, { size: 56, fill: ACCENT, bold: true }),
    text(936, 276, meaning, inColour(LABEL, MUTED)),
    remarks.map(remark),
  );
}

/** The page of a chart; `how` becomes its first comment and tells how the drawing follows from the data. */
export function writeChart({ title, note, how, reading, draw }) {
  return writePage(
    WHITE,
    { ...text(64, 84, title, { size: 32, fill: NAVY, bold: true }), comment: how },
    text(64, 118, note, inColour(LABEL, MUTED)),
    draw(),
    reading && readingPanel(reading),
    text(64, 684, '来源：示例数据', { size: 14, fill: MUTED }),
  );
}
