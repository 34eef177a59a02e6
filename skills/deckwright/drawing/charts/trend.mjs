// Charts that show change over time.
import {
  ACCENT,
  BLUE,
  BODY,
  BORDER,
  categoryAxis,
  centred,
  each,
  flushRight,
  HEADING,
  inColour,
  LABEL,
  legend,
  MUTED,
  NAVY,
  offsets,
  PALE,
  QUIET,
  SURFACE,
  signed,
  sum,
  VALUE,
  valueAxis,
  WHITE,
} from '../pieces.mjs';
import { circle, DASHED, group, line, polygon, polyline, rect, text, tint } from '../svg.mjs';

const MONTHS = ['1月', '2月', '3月', '4月', '5月', '6月', '7月', '8月'];
const YEARS = ['2021', '2022', '2023', '2024', '2025'];

/**
 * The default radius suits plain lines; the ranking chart passes larger ones, up to 22, so that a
 * figure fits inside the dot.
 */
const dots = (points, fill, radius = 6) => each('Points', points, (point) => circle(...point, radius, fill));

const line_chart = {
  label: '折线图',
  summary: '1-4 series over 5-12 times',
  title: '小程序用户在五月超过了应用',
  note: '月活跃用户，万人',
  how: 'y = 600 - value / 100 * 400; each line is named at its end instead of in a legend',
  reading: ['88 万', '小程序八月活跃用户', '门店扫码点单|带来大量新客', '新功能|先在小程序上线'],
  draw() {
    const { y, grid } = valueAxis(100, 25);
    const { x, axis } = categoryAxis(MONTHS);
    // Values are matched to months by position, so each series needs one value per entry of
    // MONTHS.
    const series = (name, values, colour) => {
      const points = values.map((value, at) => [x(at), y(value)]);
      // The last value sets the height of the label, 18 above the line's end: 58 gives 350 and 88
      // gives 230. Two series that end close together would print their names over each other.
      const last = values.at(-1);
      return [
        polyline(points, colour, 4),
        dots(points, colour),
        text(860, y(last) - 18, `${name} ${last}`, flushRight(VALUE, colour)),
      ];
    };
    return [
      grid,
      axis,
      series('应用', [52, 54, 53, 56, 55, 57, 56, 58], BLUE),
      series('小程序', [18, 24, 35, 47, 61, 70, 77, 88], ACCENT),
    ];
  },
};

const stacked_area_chart = {
  label: '堆积面积图',
  summary: 'A total and its 2-4 parts over time',
  title: '增长几乎全部来自订阅收入',
  note: '各类收入，百万元',
  how: 'Each band lies between the sum of the series below it and that sum plus its own; y = 600 - sum * 2.5',
  reading: ['53%', '订阅占 2025 年收入', '老客户陆续|从买断转为订阅', '把续费率|列为首要指标'],
  draw() {
    // Listed from the bottom of the stack upwards. Each series has one value per entry of YEARS.
    const series = [
      ['硬件', [42, 44, 45, 44, 43], NAVY],
      ['服务', [18, 20, 22, 25, 27], BLUE],
      ['订阅', [6, 15, 31, 52, 80], ACCENT],
    ];
    const { y, grid } = valueAxis(160, 40);
    // The years reach both edges of the plot, 120 and 860, so the bands fill its whole width.
    const x = (at) => 120 + at * 185;
    // The upper edge of the first count series, summed year by year. With count 0 the slice is
    // empty and the edge is the baseline; with 3 it is the total, 150 in 2025, at y 225.
    const edge = (count) =>
      YEARS.map((_, at) => [x(at), y(sum(series.slice(0, count).map(([, values]) => values[at])))]);
    // Index 4 is the last year and 1 the y of that point. For the top band the edges are at 425
    // and 225, so its name is centred on 325, inside the band at its right end.
    const middle = (level) => (edge(level)[4][1] + edge(level + 1)[4][1]) / 2;
    // Each band goes out along its upper edge and back along the lower one; without the reversal
    // the outline would cross itself.
    return [
      grid,
      each('Bands', series, ([, , fill], level) => polygon([...edge(level + 1), ...edge(level).reverse()], fill)),
      each('Names', series, ([name, values], level) =>
        text(844, middle(level) + 8, `${name} ${values[4]}`, flushRight(VALUE, WHITE)),
      ),
      each('Years', YEARS, (year, at) => text(x(at), 630, year, centred(LABEL))),
    ];
  },
};

const combo_chart = {
  label: '柱线组合图',
  summary: 'An amount and a rate over the same times',
  title: '收入持续上升，毛利率却连年下滑',
  note: '收入（亿元）与毛利率',
  how: 'Two scales in two zones, so nothing collides: height = amount * 20 on y 600; rate at y = 210 + (42 - rate) * 10',
  reading: ['−9 点', '四年间的毛利率变化', '低价产品的占比|从两成升到一半', '停售毛利率|低于一成的型号'],
  draw() {
    // At 20 per unit the tallest column, 11.4, reaches up to y 372 and its figure stands at 360.
    // The rate line comes down to 310, so a much larger amount would run into it.
    const amounts = [5.2, 6.6, 8.1, 9.8, 11.4];
    const rates = [41, 40, 37, 34, 32];
    const { x, axis } = categoryAxis(YEARS, { left: 64 });
    // The rates have their own scale, 10 per point counted down from 42 at y 210: 41 lies at 220
    // and 32 at 310. The axis does not show this scale, which is why each rate is printed at its
    // point.
    const points = rates.map((rate, at) => [x(at), 210 + (42 - rate) * 10]);
    return [
      legend([
        ['收入', BLUE],
        ['毛利率', ACCENT],
      ]),
      each('Columns', amounts, (amount, at) => rect(x(at) - 44, 600 - amount * 20, 88, amount * 20, BLUE)),
      each('Amounts', amounts, (amount, at) => text(x(at), 588 - amount * 20, amount, centred(VALUE))),
      polyline(points, ACCENT, 4),
      dots(points, ACCENT),
      each('Rates', points, ([left, top], at) => text(left, top - 16, `${rates[at]}%`, centred(VALUE, ACCENT))),
      axis,
    ];
  },
};

const slope_chart = {
  label: '斜率图',
  summary: 'Who rose and who fell between two dates',
  title: '短视频从最小的获客渠道变成了最大的',
  note: '各渠道占新客的比例',
  how: 'Two uprights at x 260 and 664; y = 640 - value * 10; keep labels at least 24 apart',
  reading: ['+30 点', '短视频份额的变化', '达人合作的成本|只有搜索的一半', '把三成搜索预算|转到短视频'],
  draw() {
    // Each row holds the share at the first date, then at the second. The closest pair, 24 and 21
    // on the right, is 30 apart on the page; anything nearer than 2.4 points breaks the spacing
    // given above.
    const rows = [
      ['搜索', 42, 24],
      ['门店', 30, 16],
      ['推荐', 19, 21],
      ['短视频', 9, 39],
    ];
    // The uprights run from y 196 to 620, so they cover values from 2 to about 44; a share outside
    // that range would lie beyond their ends.
    const y = (value) => 640 - value * 10;
    return [
      each(
        'Dates',
        [
          [260, '2022'],
          [664, '2025'],
        ],
        ([x, year]) => [line(x, 196, x, 620, BORDER), text(x, 180, year, centred(HEADING))],
      ),
      rows.map(([name, from, to]) => {
        // The accent is chosen by name, so renaming this row in the data means changing the text
        // here as well.
        const colour = name === '短视频' ? ACCENT : BLUE;
        const points = [
          [260, y(from)],
          [664, y(to)],
        ];
        return group(
          name,
          polyline(points, colour, 4),
          points.map((point) => circle(...point, 7, colour)),
          text(240, y(from) + 6, `${name} ${from}%`, flushRight(VALUE, colour)),
          text(684, y(to) + 6, `${to}% ${name}`, inColour(VALUE, colour)),
        );
      }),
    ];
  },
};

const bump_chart = {
  label: '排名变化图',
  summary: 'Ranks of 3-6 rivals over 3-6 times',
  title: '我们用四年从第四名升到第一名',
  note: '市场份额排名',
  how: 'y = 100 + rank * 110; one line per rival, ours drawn last and numbered',
  reading: ['第 1 名', '2025 年市场份额', '每年推出一款|中端主力产品', '守住中端，|再进入高端'],
  draw() {
    // Together with ours, each year uses the ranks 1 to 4 once. A rank given twice would put two
    // dots on the same spot.
    const rivals = [
      ['品牌甲', [1, 1, 1, 1, 2]],
      ['品牌乙', [2, 3, 4, 4, 4]],
      ['品牌丙', [3, 2, 2, 3, 3]],
    ];
    const ours = [4, 4, 3, 2, 1];
    const { x, axis } = categoryAxis(YEARS, { left: 64, right: 800 });
    // Rank 1 is at the top, at y 210, and rank 4 at 540. The function takes a value and its index,
    // so it can be handed straight to map.
    const place = (rank, at) => [x(at), 100 + rank * 110];
    // The name stands at a fixed x of 764, level with the rank of the fifth year; ranks[4] has to
    // change if the number of years does.
    const track = (name, ranks, colour, radius) => [
      polyline(ranks.map(place), colour, 5),
      dots(ranks.map(place), colour, radius),
      text(764, 107 + ranks[4] * 110, name, BODY),
    ];
    return [
      axis,
      rivals.map(([name, ranks]) => track(name, ranks, PALE, 11)),
      track('我们', ours, ACCENT, 22),
      each('Our ranks', ours, (rank, at) => text(x(at), 106 + rank * 110, rank, centred(VALUE, WHITE))),
    ];
  },
};

const waterfall_chart = {
  label: '瀑布图',
  summary: 'From one total to another in 3-6 steps',
  title: '履约成本吃掉了销量带来的全部增长',
  note: '利润变动，百万元',
  how: 'Totals stand on y 600; a step floats between the running totals before and after it; y = 600 - total * 2.5',
  reading: ['−40', '履约成本的影响', '郊区订单增加，|单均运距多了四成', '在两个城市|增设前置仓'],
  draw() {
    // The first entry is the starting total, the others are steps up or down.
    const changes = [120, 36, -20, -40, 8];
    // The added 0 yields one more running total, the one after the last step: 0, 120, 156, 136,
    // 96, 104. Without it there would be no totals[5] for the closing bar.
    const totals = offsets([...changes, 0]);
    // A bar is a pair, before and after: [0, 120], [120, 156], [156, 136] and so on. The last pair
    // starts from 0 again, so the closing total stands on the baseline. Labels and fills follow
    // this order, six of each.
    const bars = [...changes.map((change, at) => [totals[at], totals[at] + change]), [0, totals[5]]];
    const fills = [NAVY, BLUE, PALE, ACCENT, BLUE, NAVY];
    const { x, axis } = categoryAxis(['去年利润', '销量', '降价', '履约成本', '其他', '今年利润'], { left: 64 });
    const y = (total) => 600 - total * 2.5;
    // A falling step has its larger value first, so the upper edge comes from the maximum: [136,
    // 96] starts at y 260 and is 100 high.
    const top = (bar) => y(Math.max(...bar));
    // A bar that starts at 0 is a total and shows its plain value; the others show the signed
    // change, such as 36 for [120, 156]. A step that began from a running total of 0 would be
    // taken for a total.
    const words = ([from, to]) => (from ? signed(to - from) : to);
    // The links skip the leading 0, so entry at is the level after bar at. Each link joins that
    // bar to the next, and the last one, at 104, leads to the closing total.
    return [
      each('Bars', bars, (bar, at) => rect(x(at) - 44, top(bar), 88, Math.abs(bar[1] - bar[0]) * 2.5, fills[at])),
      each('Links', totals.slice(1), (total, at) => line(x(at) + 44, y(total), x(at + 1) - 44, y(total), MUTED)),
      each('Values', bars, (bar, at) => text(x(at), top(bar) - 12, words(bar), centred(VALUE))),
      axis,
    ];
  },
};

const forecast_chart = {
  label: '预测区间图',
  summary: 'The past, a forecast and its range',
  title: '即使按保守估计，2028 年也需要扩产',
  note: '年需求量，万台',
  how: 'The past is solid, the forecast dashed; the band joins the high and the low case; y = 600 - value * 2',
  reading: ['125 万', '2028 年的保守需求', '现有产能|最多 120 万台', '明年立项，|后年投产'],
  draw() {
    const { y, grid } = valueAxis(200, 50);
    const { x, axis } = categoryAxis([...YEARS, '2026', '2027', '2028']);
    // The second argument is the index of the first year, which lets a series begin partway along
    // the axis.
    const points = (values, first) => values.map((value, at) => [x(first + at), y(value)]);
    const past = points([38, 47, 61, 72, 88], 0);
    // The high case runs forwards and the low case back, both from index 4, where they share the
    // value 88. The band therefore opens from the last known point, as does the dashed line, which
    // starts from 88 too.
    const band = [...points([88, 116, 148, 185], 4), ...points([88, 98, 111, 125], 4).reverse()];
    // The band comes before the lines so that they stay clear on top of it. The three figures at
    // the right repeat the last values of the series and have to be changed along with them.
    return [
      grid,
      axis,
      polygon(band, ACCENT, tint(0.15)),
      group('Limit', line(120, y(120), 860, y(120), MUTED, DASHED), text(132, y(120) - 10, '现有产能 120', QUIET)),
      polyline(past, NAVY, 4),
      polyline(points([88, 106, 128, 153], 4), ACCENT, 4, DASHED),
      dots(past, NAVY),
      each('High, likely and low', [185, 153, 125], (value) =>
        text(x(7) + 10, y(value) + 4, value, inColour(VALUE, ACCENT)),
      ),
    ];
  },
};

const small_multiples = {
  label: '小多图',
  summary: '4-6 trends side by side on one scale',
  title: '六个城市中，只有成都的订单在下滑',
  note: '近六个月的月订单量，千单；各图比例相同',
  how: 'Panels of 368 x 233; in all of them y = bottom of the plot - value * 1.5',
  draw() {
    const cities = Object.entries({
      上海: [58, 63, 70, 74, 83, 92],
      深圳: [44, 50, 52, 61, 68, 75],
      杭州: [26, 31, 40, 46, 57, 66],
      北京: [52, 51, 55, 56, 58, 61],
      武汉: [18, 22, 24, 30, 33, 39],
      成都: [62, 60, 53, 47, 40, 34],
    });
    return cities.map(([name, values], panel) => {
      // Three panels to a row: they start at x 64, 456 and 848 and at y 150 and 407, with gaps of
      // 24.
      const [left, top] = [64 + (panel % 3) * 392, 150 + Math.floor(panel / 3) * 257];
      const colour = name === '成都' ? ACCENT : BLUE;
      // Six values in steps of 64 span the panel from 24 to 344. The largest, 92, rises 138 above
      // the base to 71 below the panel's top, clear of the heading at 44. The factor is shared, so
      // the heights can be compared between cities.
      const points = values.map((value, at) => [left + 24 + at * 64, top + 209 - value * 1.5]);
      // The two points added to the filled shape are the right and then the left end of the base,
      // which closes the area under the line without a crossing.
      return group(
        name,
        rect(left, top, 368, 233, SURFACE, { rx: 8 }),
        text(left + 24, top + 44, name, HEADING),
        text(left + 344, top + 44, `${values[0]} → ${values[5]}`, flushRight(VALUE, colour)),
        polygon([...points, [left + 344, top + 209], [left + 24, top + 209]], colour, tint(0.15)),
        polyline(points, colour),
      );
    });
  },
};

export const trend = {
  line_chart,
  stacked_area_chart,
  combo_chart,
  slope_chart,
  bump_chart,
  waterfall_chart,
  forecast_chart,
  small_multiples,
};
