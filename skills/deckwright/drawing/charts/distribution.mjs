// Charts that show how values spread, and how two measures go together.
import {
  ACCENT,
  BLUE,
  categoryAxis,
  centred,
  each,
  flushRight,
  inColour,
  LABEL,
  MUTED,
  NAVY,
  PLOT,
  QUIET,
  VALUE,
  valueAxis,
  WHITE,
} from '../pieces.mjs';
import { circle, DASHED, group, line, outline, path, polyline, rect, text, tint } from '../svg.mjs';

/** The numbers along the flat axis of the plot, from 0 to `max`, and where a value lies on it. */
function numberAxis(max, step, name) {
  // A straight scale from 0. A value above `max` is not held back and would land to the right of
  // the plot.
  const x = (value) => PLOT.left + (value / max) * (PLOT.right - PLOT.left);
  // Both ends get a number: 90 in steps of 10 makes ten ticks, 0 to 90. `max` should be a multiple
  // of `step`; otherwise the length is cut to a whole number and the last tick falls short of
  // `max`.
  const ticks = Array.from({ length: max / step + 1 }, (_, index) => index * step);
  const numbers = each('Flat scale', ticks, (tick) => text(x(tick), 624, tick, centred(QUIET)));
  // Hands back the scale together with its drawing, in the same shape as categoryAxis, so that a
  // chart places its marks with the very x that placed the numbers.
  return {
    x,
    axis: [line(PLOT.left, 600, PLOT.right, 600, MUTED), numbers, text(PLOT.right, 652, name, flushRight(QUIET))],
  };
}

const histogram = {
  label: '直方图',
  summary: 'How often values fall into 6-12 ranges',
  title: '多数订单按时送达，但有一成超过一小时',
  note: '各送达时长的订单占比',
  how: 'Ranges of equal width that touch each other; height = percent * 13; the limit is a dashed line',
  reading: ['10%', '超过承诺的 60 分钟', '集中在雨天|和晚高峰', '高峰时段|缩小接单范围'],
  draw() {
    // Shares for 0-10 minutes, 10-20 and so on up to 80-90. They add up to 100, and the last
    // three, 5 + 3 + 2, are the 10% of the reading.
    const percents = [2, 11, 24, 28, 17, 8, 5, 3, 2];
    const { x, axis } = numberAxis(90, 10, '送达时长（分钟）');
    // Index 6 is the range that begins at 60 minutes, so the accent starts exactly at the dashed
    // limit; move one and the other has to follow. The bars have a fixed width of 80 that suits
    // nine ranges on this plot. The 5 added for the values finds the middle of a range.
    return [
      each('Ranges', percents, (percent, at) =>
        rect(x(at * 10) + 1, 600 - percent * 13, 80, percent * 13, at < 6 ? BLUE : ACCENT),
      ),
      each('Values', percents, (percent, at) =>
        text(x(at * 10 + 5), 590 - percent * 13, `${percent}%`, centred(VALUE)),
      ),
      group(
        'Limit',
        line(x(60), 200, x(60), 600, ACCENT, DASHED),
        text(x(60) + 12, 218, '承诺时限', inColour(VALUE, ACCENT)),
      ),
      axis,
    ];
  },
};

const box_plot = {
  label: '箱线图',
  summary: 'Median and spread of 3-6 groups',
  title: '夜班不仅更慢，而且最不稳定',
  note: '工单处理时长，分钟；箱体为中间一半，横线为中位数',
  how: 'Whisker from least to most, box from the first to the third quartile; y = 600 - value * 5',
  reading: ['42 分钟', '夜班的中位数', '疑难工单|找不到二线支持', '安排一名专家|夜间值班'],
  draw() {
    // Five numbers per shift in rising order: least, first quartile, median, third quartile, most.
    // The box relies on that order, since its height is the distance between the second and the
    // fourth.
    const shifts = Object.entries({
      早班: [8, 15, 20, 26, 36],
      午班: [10, 18, 24, 31, 42],
      晚班: [11, 21, 28, 36, 50],
      夜班: [12, 27, 42, 58, 76],
    });
    const { y, grid } = valueAxis(80, 20);
    const { x, axis } = categoryAxis(shifts.map(([name]) => name));
    // The path draws the lower cap, steps back to its middle, climbs to the greatest value and
    // draws the upper cap. The box is painted over it and hides the whisker's inner part, and the
    // white median goes on top. For the night shift the box runs from y 310 to 465, so its height
    // is y(lower) - y(upper), the larger y first.
    const box = ([name, [least, lower, median, upper, most]], at) =>
      group(
        name,
        path(['M', x(at) - 16, y(least), 'h 32 m -16 0 V', y(most), 'm -16 0 h 32'], 'none', outline(MUTED, 2)),
        rect(x(at) - 40, y(upper), 80, y(lower) - y(upper), at === 3 ? ACCENT : BLUE),
        line(x(at) - 40, y(median), x(at) + 40, y(median), WHITE, { 'stroke-width': 4 }),
        text(x(at) + 50, y(median) + 6, median, VALUE),
      );
    return [grid, axis, shifts.map(box)];
  },
};

const scatter_plot = {
  label: '散点图',
  summary: 'Whether two measures go together; outliers',
  title: '培训越多的门店，成交率越高',
  note: '每个点是一家门店；纵轴为成交率',
  how: 'x = 120 + hours / 50 * 740, y = 600 - rate * 10; only the exception is named',
  reading: ['+5 点', '每多培训 10 小时', '受训店员|更常做现场演示', '先选十家门店|验证因果'],
  draw() {
    // Only the rates are written down; the hours are worked out from the index when the dots are
    // drawn.
    const rates = [11, 14, 12, 17, 15, 19, 17, 22, 20, 25, 22, 27, 26, 30, 27, 32, 34];
    const { y, grid } = valueAxis(40, 10, '%');
    const { x, axis } = numberAxis(50, 10, '人均培训时长（小时）');
    // The dashed trend is set by hand, not fitted to the dots: 23 points over 46 hours is the +5
    // per 10 hours of the reading. The dots advance 2.6 hours each, and the remainder of three
    // adds up to 1.6 so that they look less regular. They run from 4 to 46.4 hours, inside the
    // scale of 50.
    return [
      grid,
      axis,
      polyline(
        [
          [x(2), y(10)],
          [x(48), y(33)],
        ],
        NAVY,
        2,
        DASHED,
      ),
      each('Shops', rates, (rate, at) => circle(x(4 + at * 2.6 + (at % 3) * 0.8), y(rate), 9, BLUE, tint(0.8))),
      group(
        'The exception',
        circle(x(40), y(13), 11, ACCENT),
        text(x(40), y(13) - 22, '机场店：客流特殊', centred(VALUE, ACCENT)),
      ),
    ];
  },
};

const bubble_chart = {
  label: '气泡图',
  summary: 'Three measures for 4-8 named items',
  title: '储能规模还小，但增速和毛利率都最高',
  note: '纵轴为毛利率，面积代表收入（亿元）',
  how: 'Placed like a scatter plot; the area shows the amount, so r = 15 * square root of the amount',
  reading: ['48%', '储能业务的增速', '海外订单|已排到明年', '用电机的现金流|支持储能扩产'],
  draw() {
    // Name, growth, gross margin and revenue. The first two numbers place the bubble and the third
    // sizes it.
    const units = [
      ['电机', 9, 18, 24],
      ['配件', 21, 9, 7],
      ['逆变器', 27, 26, 13],
      ['充电桩', 40, 15, 8],
      ['储能', 48, 33, 7],
    ];
    const { y, grid } = valueAxis(40, 10, '%');
    const { x, axis } = numberAxis(60, 10, '收入增速（%）');
    // The root makes area, not radius, follow revenue: 24 gives a radius of about 73 and 7 about
    // 40, so 3.4 times the revenue covers 3.4 times the area. The accent is found by name, so
    // renaming that unit in the data means renaming it here too.
    const bubble = ([name, growth, margin, amount]) => [
      circle(x(growth), y(margin), 15 * Math.sqrt(amount), name === '储能' ? ACCENT : BLUE),
      text(x(growth), y(margin) - 3, name, centred(VALUE, WHITE)),
      text(x(growth), y(margin) + 20, amount, centred(QUIET, WHITE)),
    ];
    return [grid, axis, each('Bubbles', units, bubble)];
  },
};

const heatmap = {
  label: '热力图',
  summary: 'Highs and lows in a grid of up to 7 x 5',
  title: '客流高峰在周五和周六的晚上',
  note: '每小时平均到店人数',
  how: 'One colour whose fill-opacity = value / 130, so dark numbers stay readable; the peaks take the accent',
  reading: ['96 人', '周六晚间每小时', '商场的活动|都排在周末晚上', '从工作日上午|调两人到高峰'],
  draw() {
    const times = Object.entries({
      上午: [12, 10, 13, 12, 16, 38, 42],
      中午: [41, 39, 44, 42, 48, 66, 63],
      下午: [22, 20, 24, 25, 37, 72, 68],
      晚间: [45, 43, 50, 54, 91, 96, 58],
    });
    // Flattens the table into left edge, top edge and value. The steps of 104 and 110 exceed the
    // cell size of 100 by 106, which leaves gaps of 4.
    const cells = times.flatMap(([, values], row) =>
      values.map((value, day) => [132 + day * 104, 200 + row * 110, value]),
    );
    // Returns the last arguments for rect, a fill and perhaps a tint. 91 and 96 pass the limit of
    // 90 and get the full accent; 72 becomes blue at 0.55, and even 90 would stay at 0.69.
    const paint = (value) => (value > 90 ? [ACCENT] : [BLUE, tint((value / 130).toFixed(2))]);
    // Spreading the string yields one character per weekday, Monday first, in the order of the
    // values. Day names and numbers share the cell's middle, 50 from its left edge, and the time
    // names share the baseline of the numbers in their row.
    return [
      each('Days', [...'一二三四五六日'], (day, at) => text(182 + at * 104, 182, `周${day}`, centred(LABEL))),
      each('Times', times, ([name], row) => text(64, 259 + row * 110, name, LABEL)),
      each('Cells', cells, ([x, y, value]) => rect(x, y, 100, 106, ...paint(value))),
      each('Values', cells, ([x, y, value]) => text(x + 50, y + 59, value, centred(VALUE))),
    ];
  },
};

export const distribution = { histogram, box_plot, scatter_plot, bubble_chart, heatmap };
