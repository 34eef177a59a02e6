// Charts that divide a whole.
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
  NAVY,
  offsets,
  PALE,
  QUIET,
  ringPart,
  sum,
  VALUE,
  valueAxis,
  WHITE,
} from '../pieces.mjs';
import { circle, group, outline, path, polyline, rect, text, tint } from '../svg.mjs';

/**
 * PALE and BORDER are the two fills treated as light: words on them keep the colour of their
 * style, and words on another fill turn white. A new light fill has to be added to this test, or
 * its labels come out white.
 */
const onFill = (style, fill) => (fill === PALE || fill === BORDER ? style : inColour(style, WHITE));

/** The parts of a whole, listed to the right of their picture. */
function shareList(parts) {
  // The rows are 68 apart and centred on y 402 however many there are: four parts stand at 300,
  // 368, 436 and 504, three at 334, 402 and 470.
  return each('Key', parts, ([name, percent, fill], at) => {
    const y = 402 + (at - (parts.length - 1) / 2) * 68;
    return [
      rect(620, y - 16, 18, 18, fill),
      text(652, y, name, BODY),
      text(850, y, `${percent}%`, flushRight(HEADING)),
    ];
  });
}

const donut_chart = {
  label: '环形图',
  summary: '2-5 shares of one total',
  title: '企业客户贡献了近一半的收入',
  note: '2025 年收入构成',
  how: 'Centre 310,395, radii 130 and 210; a share s ends at angle a = 2*pi*(sum so far): x = 310 + r*sin a, y = 395 - r*cos a',
  reading: ['46%', '来自企业客户', '客单价是|个人客户的九倍', '为前五十家客户|配备专属经理'],
  draw() {
    const parts = [
      ['企业客户', 46, ACCENT],
      ['中小商家', 28, NAVY],
      ['个人用户', 17, BLUE],
      ['其他', 9, PALE],
    ];
    // Here offsets gives the sum of the percents before each part: 0, 46, 74 and 91.
    const starts = offsets(parts.map(([, percent]) => percent));
    // Start and end are fractions of a full turn, so NAVY runs from 0.46 to 0.74. The division is
    // by a fixed 100, so the ring closes only while the percents add up to 100.
    const turns = (at) => [starts[at] / 100, (starts[at] + parts[at][1]) / 100];
    return [
      each('Ring', parts, ([, , fill], at) => ({
        ...ringPart([310, 395], [130, 210], turns(at), fill),
        ...outline(WHITE, 3),
      })),
      text(310, 400, '9.3 亿', { size: 48, fill: NAVY, bold: true, anchor: 'middle' }),
      text(310, 438, '总收入（元）', centred(QUIET)),
      shareList(parts),
    ];
  },
};

const stacked_bar_chart = {
  label: '百分比堆积图',
  summary: 'The same 2-4 shares in 3-6 wholes',
  title: '线上收入的占比三年翻了一番',
  note: '各渠道占收入的比例',
  how: 'Every bar is 720 long from x 140; a part is percent * 7.2 long and begins where the one before ends',
  reading: ['48%', '2025 年线上占比', '会员复购|转到了小程序', '门店转向|体验和自提'],
  draw() {
    const channels = [
      ['线上', ACCENT],
      ['门店', BLUE],
      ['经销', PALE],
    ];
    // The three numbers after the year follow the order of channels, since colours are looked up
    // by position. Each row adds up to 100, which makes every bar end at x 860.
    const years = [
      ['2022', 24, 48, 28],
      ['2023', 31, 45, 24],
      ['2024', 40, 41, 19],
      ['2025', 48, 37, 15],
    ];
    const bar = ([year, ...percents], row) => {
      const y = 208 + row * 112;
      // This is mapped over the offsets, so start is the percent already used to the left. For
      // 2025 the second part starts at 48: x = 140 + 345.6 = 485.6, it is 266.4 wide, and its
      // label is centred on 618.8.
      const part = (start, at) => [
        rect(140 + start * 7.2, y, percents[at] * 7.2, 76, channels[at][1]),
        text(
          140 + (start + percents[at] / 2) * 7.2,
          y + 44,
          `${percents[at]}%`,
          centred(onFill(VALUE, channels[at][1])),
        ),
      ];
      return group(year, text(64, y + 45, year, BODY), offsets(percents).map(part));
    };
    return [legend(channels, 140), years.map(bar)];
  },
};

const treemap = {
  label: '矩形树图',
  summary: '5-9 shares of very unequal size',
  title: '人力与云资源占了六成以上的支出',
  note: '年度支出构成，面积代表金额',
  how: 'Columns first: width = the sum of their percents * 11.52; inside a column, height = share of the column * 490',
  draw() {
    // Each inner array is one column, with its tiles listed from top to bottom. The percents of
    // the whole set add up to 100, which fills the width of 1152 from x 64 to 1216.
    const columns = [
      [['人力', 40, NAVY]],
      [
        ['云资源', 22, ACCENT],
        ['市场推广', 14, BLUE],
      ],
      [
        ['办公场地', 11, PALE],
        ['差旅', 8, PALE],
        ['其他', 5, BORDER],
      ],
    ];
    const percentsOf = (tiles) => tiles.map(([, percent]) => percent);
    const totals = columns.map((tiles) => sum(percentsOf(tiles)));
    return columns.map((tiles, column) =>
      tiles.map(([name, percent, fill], at) => {
        // Dividing by the column's total makes its tiles fill the full 490. The total cancels out
        // of width times height, so a tile's area depends on its percent alone, and tiles in
        // different columns can be compared.
        const scale = 490 / totals[column];
        // The second column totals 36, so its scale is about 13.6. Its first tile, 22, is about
        // 299 high, which puts the second one at y 449. The column itself starts at 64 + 40 *
        // 11.52 = 524.8.
        const [x, y] = [64 + offsets(totals)[column] * 11.52, 150 + offsets(percentsOf(tiles))[at] * scale];
        return group(
          name,
          rect(x, y, totals[column] * 11.52, percent * scale, fill, outline(WHITE, 4)),
          text(x + 24, y + 38, name, onFill(BODY, fill)),
          text(x + 24, y + 82, `${percent}%`, onFill({ ...VALUE, size: 36 }, fill)),
        );
      }),
    );
  },
};

const waffle_chart = {
  label: '百格图',
  summary: '"So many in a hundred", 1-3 shares',
  title: '每一百位试用者中，有二十三位付费',
  note: '试用结束 30 天后的去向，每个点代表 1%',
  how: '10 x 10 dots, 48 apart, filled row by row',
  reading: ['23%', '试用后付费', '首周建过项目的人|更愿意付费', '引导新用户|当天建第一个项目'],
  draw() {
    // The shares double as counts of dots, so they have to be whole numbers, and they add up to
    // 100 to fill the grid.
    const parts = [
      ['已付费', 23, ACCENT],
      ['仍用免费版', 41, BLUE],
      ['已离开', 36, BORDER],
    ];
    // The first dot of each part: 0, 23 and 64. A part continues in the row where the one before
    // it stopped.
    const starts = offsets(parts.map(([, percent]) => percent));
    // The remainder picks the column and the quotient the row. Dot 23, the first of the second
    // part, lies in column 3 of row 2, at 238,276; dot 99 lies at 526,612.
    const dot = (index, fill) => circle(94 + (index % 10) * 48, 180 + Math.floor(index / 10) * 48, 19, fill);
    return [
      parts.map(([name, length, fill], at) =>
        group(
          name,
          Array.from({ length }, (_, index) => dot(starts[at] + index, fill)),
        ),
      ),
      shareList(parts),
    ];
  },
};

const marimekko_chart = {
  label: '市场版图',
  summary: 'Segment sizes and the shares inside them',
  title: '在最大的细分市场，我们的份额最低',
  note: '宽度代表市场规模，高度代表份额',
  how: 'Column width = percent of the market * 8, less a gap of 4; part height = share * 4, from y 600 upwards',
  reading: ['12%', '我们在大众市场的份额', '缺少千元以下|的入门产品', '明年春季|推出入门系列'],
  draw() {
    const brands = [
      ['我们', ACCENT],
      ['主要对手', BLUE],
      ['其他', PALE],
    ];
    // The sizes add up to 100, so one number serves both as the width in percent and as the amount
    // printed under the column. The inner shares follow the order of brands and also add up to
    // 100.
    const segments = [
      ['大众', 50, [12, 48, 40]],
      ['中端', 32, [34, 36, 30]],
      ['高端', 18, [55, 25, 20]],
    ];
    const lefts = offsets(segments.map(([, size]) => size * 8));
    const column = ([name, size, shares], index) => {
      // The middle starts from 62 rather than 64 because the drawn width is 4 short of size * 8.
      // The first column runs from 64 to 460, and its middle is 262.
      const [left, middle] = [64 + lefts[index], 62 + lefts[index] + size * 4];
      // Here below is the sum of the shares underneath, and y has to be the top edge of the part.
      // In the first column the second part has below 12 and share 48, so its top is 600 - 60 * 4
      // = 360 and its height 192.
      const part = (below, at) => [
        rect(left, 600 - (below + shares[at]) * 4, size * 8 - 4, shares[at] * 4, brands[at][1]),
        text(middle, 606 - (below + shares[at] / 2) * 4, `${shares[at]}%`, centred(onFill(VALUE, brands[at][1]))),
      ];
      return group(name, offsets(shares).map(part), text(middle, 630, `${name} ${size} 亿`, centred(LABEL)));
    };
    return [legend(brands), segments.map(column)];
  },
};

const pareto_chart = {
  label: '帕累托图',
  summary: 'The few causes that make most of a total',
  title: '三类缺陷造成了八成的返工',
  note: '各类缺陷的占比与累计占比',
  how: 'Columns sorted from the largest; the line is their running sum on the same scale: y = 600 - percent * 4',
  reading: ['80%', '前三类缺陷合计', '都出在|二号线的贴片工序', '先校准设备，|再加一道光学检测'],
  draw() {
    // The order carries meaning: the first three columns are coloured as the main causes, and the
    // label for 80% is fixed to the third point. New figures need both checked.
    const percents = [42, 24, 14, 9, 7, 4];
    // The columns below use percent * 4 as their height, so the axis has to keep 400 units for its
    // 100 percent; with another maximum they would no longer reach the baseline.
    const { y, grid } = valueAxis(100, 20, '%');
    const { x, axis } = categoryAxis(['虚焊', '偏移', '漏件', '划伤', '错料', '其他']);
    // The running sums are 42, 66, 80, 89, 96 and 100. The first equals the first column, so line
    // and column top meet there, and that column's value is moved 18 to the left to clear the dot.
    const points = offsets(percents).map((before, at) => [x(at), y(before + percents[at])]);
    return [
      grid,
      each('Columns', percents, (percent, at) => rect(x(at) - 42, y(percent), 84, percent * 4, at < 3 ? ACCENT : PALE)),
      each('Values', percents, (percent, at) =>
        text(x(at) - (at ? 0 : 18), y(percent) - 12, `${percent}%`, centred(VALUE)),
      ),
      polyline(points, NAVY),
      each('Running sum', points, (point) => circle(...point, 6, NAVY)),
      text(x(2) - 10, y(80) - 14, '累计 80%', flushRight(VALUE, NAVY)),
      axis,
    ];
  },
};

const sankey_diagram = {
  label: '桑基图',
  summary: 'Flows from 2-4 sources to 2-4 ends',
  title: '推荐带来的线索最少，成交却最多',
  note: '线索来源与结果，条',
  how: 'Thickness = amount * 0.4; a band leaves its source and enters its end below the bands before it; nodes are 40 apart',
  draw() {
    // Each inner list gives the amounts going to the three ends, in the order in which the ends
    // are named below.
    const sources = [
      ['推荐', [130, 50, 20]],
      ['展会', [70, 120, 110]],
      ['广告', [50, 130, 320]],
    ];
    // Turns the table round: each end collects its amount from every source, giving totals of 250,
    // 300 and 450. Both sides add up to 1000 and have three nodes, so both finish at y 636.
    const ends = ['成交', '跟进中', '流失'].map((name, end) => [name, sources.map(([, amounts]) => amounts[end])]);
    // The top of a node is the height of the nodes above it plus a gap of 40 for each. The third
    // source starts at 156 + 80 + 500 * 0.4 = 436.
    const top = (nodes, at) => 156 + at * 40 + offsets(nodes.map(([, amounts]) => sum(amounts)))[at] * 0.4;
    // Where a band touches a node: its top plus the bands that come before. This works for either
    // side because sources and ends have the same shape.
    const port = (nodes, at, other) => top(nodes, at) + offsets(nodes[at][1])[other] * 0.4;
    const band = (source, end) => {
      // For the second source and the third end: from = 276 + 190 * 0.4 = 352, to = 456 + 20 * 0.4
      // = 464, size = 44. The indexes swap places in the second call because there the end is the
      // node and the source is the band.
      const [from, to, size] = [port(sources, source, end), port(ends, end, source), sources[source][1][end] * 0.4];
      // Both control points lie at x 640, level with their own end of the curve, so a band leaves
      // and arrives horizontally. The lower edge runs back the same way, shifted by size, to close
      // the shape.
      const upper = ['M', 220, from, 'C', 640, from, 640, to, 1040, to];
      const lower = ['V', to + size, 'C', 640, to + size, 640, from + size, 220, from + size, 'Z'];
      return path([upper, lower], source ? BLUE : ACCENT, tint(source ? 0.22 : 0.5));
    };
    const side = (comment, nodes, [x, labelX], style) =>
      each(comment, nodes, ([name, amounts], at) => [
        rect(x, top(nodes, at), 20, sum(amounts) * 0.4, NAVY),
        text(labelX, top(nodes, at) + sum(amounts) * 0.2 + 8, `${name} ${sum(amounts)}`, style),
      ]);
    return [
      each('Bands', sources, (_, source) => ends.map((_, end) => band(source, end))),
      side('Sources', sources, [200, 184], flushRight(HEADING)),
      side('Ends', ends, [1040, 1076], HEADING),
      text(240, 189, '130 条成交', VALUE),
    ];
  },
};

/**
 * The keys come from the constants' names, so renaming a chart also changes the key under which it
 * is found here.
 */
export const share = {
  donut_chart,
  stacked_bar_chart,
  treemap,
  waffle_chart,
  marimekko_chart,
  pareto_chart,
  sankey_diagram,
};
