// Charts that set things side by side.
import {
  ACCENT,
  around,
  arrow,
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
  PALE,
  ringPart,
  SURFACE,
  signed,
  VALUE,
  WHITE,
} from '../pieces.mjs';
import { circle, group, line, outline, polygon, rect, text, tint } from '../svg.mjs';

/**
 * The title and the reading restate the data inside draw() by hand: 9.3 against 7.1 gives the
 * +31%, and 9.3 against 4.4 four years earlier gives the doubling. Change the values and these
 * words have to change with them.
 */
const column_chart = {
  label: '柱状图',
  summary: 'One value for 3-8 periods or short names',
  title: '收入四年翻了一番，去年增长最快',
  note: '年度收入，亿元',
  how: 'Column height = value / 10 * 400, standing on y 600; six slots between x 64 and 860',
  reading: ['+31%', '2025 年同比增长', '企业版上线，|带来四成新增收入', '把销售资源|继续投向企业客户'],
  draw() {
    const values = [3.6, 4.4, 5.2, 6.1, 7.1, 9.3];
    // The columns and the numbers above them take their middles from this x, so they stay over the
    // year names that the same call prepares.
    const { x, axis } = categoryAxis(['2020', '2021', '2022', '2023', '2024', '2025'], { left: 64 });
    // SVG counts y downwards, so a column starts at 600 minus its height: 9.3 is 372 high, begins
    // at y 228 and has its number at y 216. The accent is tied to index 5, the last year here, and
    // does not move when years are added.
    return [
      each('Columns', values, (value, at) =>
        rect(x(at) - 40, 600 - value * 40, 80, value * 40, at === 5 ? ACCENT : BLUE),
      ),
      each('Values', values, (value, at) => text(x(at), 588 - value * 40, value, centred(VALUE))),
      axis,
    ];
  },
};

const bar_chart = {
  label: '条形图',
  summary: 'Ranking of 4-10 items, long names',
  title: '配送太慢是客户流失的首要原因',
  note: '流失客户提到各原因的比例，可多选',
  how: 'Sorted from the largest; bar length = value * 12 from x 240; rows 80 apart',
  reading: ['46%', '提到配送太慢', '郊区订单|平均要等三天', '先在两个城市|试点次日达'],
  draw() {
    // Nothing sorts these rows. Object.entries keeps the written order for names like these, so
    // the largest value has to be written first. The shares add up to 135 because a customer may
    // give several reasons.
    const rows = Object.entries({
      配送太慢: 46,
      价格偏高: 31,
      常买商品缺货: 24,
      售后响应慢: 17,
      应用不好用: 11,
      包装破损: 6,
    });
    // Top edge of a row. Six bars of 44 end at y 616; the names and values add 29 to reach a
    // baseline near the middle of the bar.
    const y = (at) => 172 + at * 80;
    // Index 0 is falsy, so the first row gets the accent and the others are blue. The longest bar,
    // 46 * 12 = 552, ends at x 792, and its value follows 12 further on.
    return [
      each('Names', rows, ([name], at) => text(224, y(at) + 29, name, flushRight(BODY))),
      each('Bars', rows, ([, value], at) => rect(240, y(at), value * 12, 44, at ? BLUE : ACCENT)),
      each('Values', rows, ([, value], at) => text(252 + value * 12, y(at) + 29, `${value}%`, VALUE)),
    ];
  },
};

const grouped_column_chart = {
  label: '分组柱状图',
  summary: '2-3 series in each of 3-6 groups',
  title: '四个区域都在增长，华东增量最大',
  note: '各区域收入，百万元',
  how: 'Height = value * 4, standing on y 600; the columns of a group are 4 apart',
  reading: ['+32', '华东增量，百万元', '二线城市新店|七个月收回投入', '把开店经验|复制到华南'],
  draw() {
    const regions = Object.entries({ 华东: [60, 92], 华南: [52, 63], 华北: [44, 51], 西部: [25, 29] });
    const { x, axis } = categoryAxis(
      regions.map(([name]) => name),
      { left: 64 },
    );
    // Flattens the regions into one list of left edge, value and fill, so that columns and values
    // can be drawn by two plain passes. The pair covers x - 62 to x - 2 and x + 2 to x + 62, which
    // centres it on the region's name.
    const columns = regions.flatMap(([, [before, now]], at) => [
      [x(at) - 62, before, PALE],
      [x(at) + 2, now, at ? BLUE : ACCENT],
    ]);
    return [
      legend([
        ['去年', PALE],
        ['今年', BLUE],
      ]),
      each('Columns', columns, ([left, value, fill]) => rect(left, 600 - value * 4, 60, value * 4, fill)),
      each('Values', columns, ([left, value]) => text(left + 30, 588 - value * 4, value, centred(VALUE))),
      axis,
    ];
  },
};

const butterfly_chart = {
  label: '蝴蝶图',
  summary: 'Two groups mirrored over 4-7 shared rows',
  title: '线上顾客明显比门店顾客年轻',
  note: '各年龄段占本渠道顾客的比例',
  how: 'Both sides on one scale: length = value * 7, leftwards from x 400 and rightwards from x 524',
  reading: ['66%', '线上顾客不到 35 岁', '新客多数来自|短视频平台', '两个渠道|分别选品和定价'],
  draw() {
    // Each row holds the store share, then the online share. Either column adds up to 100, and the
    // 66% in the reading is 27 + 39 from the first two online rows.
    const rows = [
      ['25 岁以下', 8, 27],
      ['25–34 岁', 19, 39],
      ['35–44 岁', 28, 20],
      ['45–54 岁', 29, 10],
      ['55 岁以上', 16, 4],
    ];
    // The strip from x 400 to 524 belongs to the names of the age groups, centred at 462. Both
    // headings line up with the inner edge of their bars.
    return [
      text(400, 184, '门店', flushRight(HEADING, BLUE)),
      text(524, 184, '线上', inColour(HEADING, ACCENT)),
      rows.map(([name, left, right], at) => {
        const y = 216 + at * 88;
        // A rect is placed by its left edge, so the store bar has to start at 400 minus its length
        // to grow leftwards: 29% is 203 long, starts at x 197 and has its label ending at 185. The
        // online bar simply starts at 524.
        return group(
          name,
          text(462, y + 33, name, centred(LABEL)),
          rect(400 - left * 7, y, left * 7, 52, BLUE),
          text(388 - left * 7, y + 33, `${left}%`, flushRight(VALUE)),
          rect(524, y, right * 7, 52, ACCENT),
          text(536 + right * 7, y + 33, `${right}%`, VALUE),
        );
      }),
    ];
  },
};

const diverging_bar_chart = {
  label: '正负条形图',
  summary: 'Gains and losses around zero, 4-8 items',
  title: '六个品类中，两个没有完成计划',
  note: '实际销售额相对计划的偏差',
  how: 'Zero at x 420; length = |value| * 18; each name stands on the side that its bar leaves free',
  reading: ['−14%', '家电的缺口最大', '以旧换新补贴|比预期晚了一季', '下调家电备货，|把货架让给户外'],
  draw() {
    const rows = Object.entries({ 户外: 19, 美妆: 12, 食品: 7, 母婴: 3, 服装: -6, 家电: -14 });
    const row = ([name, value], at) => {
      // The end of a bar lies right of zero for a gain and left of it for a loss: 19 ends at x
      // 762, -14 at x 168.
      const [y, end] = [172 + at * 80, 420 + value * 18];
      // A value of exactly 0 would count as a loss here: a bar without width, the name to the
      // right of zero and the figure to the left.
      const isGain = value > 0;
      // A rect cannot have a negative width, so the bar starts at the smaller of zero and its end
      // and takes the absolute value as its length. The name goes across zero from the bar, the
      // figure beyond its far end.
      return [
        text(isGain ? 404 : 436, y + 29, name, isGain ? flushRight(BODY) : BODY),
        rect(Math.min(420, end), y, Math.abs(value) * 18, 44, isGain ? BLUE : ACCENT),
        text(end + (isGain ? 12 : -12), y + 29, `${signed(value)}%`, isGain ? VALUE : flushRight(VALUE)),
      ];
    };
    // The zero line comes last so that it is painted over the edges of the bars that meet it.
    return [each('Name, bar and value', rows, row), line(420, 156, 420, 632, MUTED)];
  },
};

const dumbbell_chart = {
  label: '哑铃图',
  summary: 'The gap between two values, 3-7 items',
  title: '改版之后，售后满意度提升最多',
  note: '各环节满意度，百分制',
  how: 'x = 200 + (score - 40) * 11; dots mark places, so the scale need not begin at 0',
  reading: ['+31', '售后满意度的提升', '退款从五天|缩短到当天', '下一步改进|变化最小的配送'],
  draw() {
    // Name, score before and score after, sorted by the gain: 31, 19, 15, 10 and 6. The first row
    // gets the accent line, so the largest gain has to stay on top.
    const rows = [
      ['售后', 52, 83],
      ['搜索', 63, 82],
      ['支付', 76, 91],
      ['选品', 70, 80],
      ['配送', 64, 70],
    ];
    // Score 40 lies at x 200 and 100 at x 860. The row with 52 and 83 therefore runs from x 332 to
    // 673.
    const x = (score) => 200 + (score - 40) * 11;
    return [
      legend([
        ['改版前', PALE],
        ['改版后', NAVY],
      ]),
      rows.map(([name, before, after], at) => {
        const y = 236 + at * 90;
        // The line goes down before the dots, which then cover its ends. The old score is written
        // to the left of its dot and the new one to the right, which keeps both clear of the line
        // only while the new score is the higher.
        return group(
          name,
          text(64, y + 7, name, BODY),
          line(x(before), y, x(after), y, at ? BORDER : ACCENT, { 'stroke-width': 6 }),
          circle(x(before), y, 13, PALE),
          circle(x(after), y, 13, NAVY),
          text(x(before) - 24, y + 6, before, flushRight(LABEL)),
          text(x(after) + 24, y + 6, after, VALUE),
        );
      }),
    ];
  },
};

const radar_chart = {
  label: '雷达图',
  summary: 'Profiles of two things on 5-8 criteria',
  title: '我们胜在服务，短板是渠道',
  note: '六项能力评分，满分 5 分',
  how: 'Centre 462,410; criterion i at angle a = 2*pi*i/6; r = score * 38; x = 462 + r*sin a, y = 410 - r*cos a',
  reading: ['−2.0', '渠道落后对手的分数', '三线以下城市|几乎没有网点', '与区域经销商合作，|不自建门店'],
  draw() {
    const names = ['服务', '质量', '价格', '渠道', '品牌', '创新'];
    // Turns a score and the index of a criterion into a point. The division by 6 has to match the
    // number of names. Index 3 points straight down, so our 2.5 there gives a radius of 95 and the
    // point 462,505.
    const corner = (score, at) => around([462, 410], score * 38, at / 6);
    // map hands corner the score and its index, which is why the scores must follow the order of
    // the names. The fill is faint so that the web and the other profile show through.
    const profile = (scores, colour) => polygon(scores.map(corner), colour, { ...tint(0.18), ...outline(colour, 3) });
    // Web and spokes lie at the bottom, then the rival, then our own profile on top. The criteria
    // take x from a score of 6 but y from 5.6, so names at the sides stand further out than those
    // above and below.
    return [
      legend([
        ['我们', ACCENT],
        ['主要对手', BLUE],
      ]),
      each('Web', [1, 2, 3, 4, 5], (score) =>
        polygon(
          names.map((_, at) => corner(score, at)),
          'none',
          outline(BORDER),
        ),
      ),
      each('Spokes', names, (_, at) => line(462, 410, ...corner(5, at), BORDER)),
      group('Profiles', profile([3, 3.8, 3.6, 4.5, 4.2, 3], BLUE), profile([4.8, 4.2, 3.2, 2.5, 3.2, 4.1], ACCENT)),
      each('Criteria', names, (name, at) => text(corner(6, at)[0], corner(5.6, at)[1] + 7, name, centred(BODY))),
    ];
  },
};

/** A table of three options, of which the second is recommended; `drawCell` gets a cell and its middle. */
function optionTable(options, rows, drawCell) {
  // Middle of an option's column: 496, 784 and 1072. The tinted column spans x 640 to 928, which
  // is 784 with half a column width on either side.
  const x = (column) => 496 + column * 288;
  // Middle of a row; the rule beneath it is half a row, 42, lower. With five rows the last rule
  // falls at 592 + 42 = 634, exactly where the tint ends, so another number of rows calls for
  // another tint height.
  const y = (row) => 256 + row * 84;
  // The tint is painted first so that rules and words stay on top of it. The first item of a row
  // is its criterion; the rest are cells, so column 0 is the first option.
  return [
    rect(640, 150, 288, 484, ACCENT, { rx: 8, ...tint(0.1) }),
    each('Options', options, (name, at) => text(x(at), 192, name, centred(HEADING, at === 1 ? ACCENT : NAVY))),
    line(64, 214, 1216, 214, NAVY, { 'stroke-width': 2 }),
    each('Rules', rows, (_, row) => line(64, y(row) + 42, 1216, y(row) + 42, BORDER)),
    each('Criteria', rows, ([name], row) => text(80, y(row) + 7, name, { ...BODY, bold: true })),
    each('Cells', rows, ([, ...cells], row) => cells.map((cell, column) => drawCell(cell, [x(column), y(row)]))),
  ];
}

const comparison_table = {
  label: '对比表',
  summary: 'Exact facts of 2-4 options, up to 6 rows',
  title: '联合建仓投入适中，半年即可上线',
  note: '三种仓储方案对比',
  how: 'Columns 288 wide, rows 84 high; no upright rules; the recommended column is tinted',
  draw() {
    const rows = [
      ['初期投入', '4,200 万元', '1,500 万元', '200 万元'],
      ['上线时间', '14 个月', '6 个月', '2 个月'],
      ['单均成本', '5.1 元', '5.6 元', '7.9 元'],
      ['次日达覆盖', '92%', '88%', '61%'],
      ['主要风险', '资金占用大', '依赖合作方', '旺季无保障'],
    ];
    // The cell's middle is moved down by 7 because text is placed by its baseline, not by its
    // centre.
    return optionTable(['自建', '联合建仓（推荐）', '全部外包'], rows, (cell, [x, y]) =>
      text(x, y + 7, cell, centred(BODY)),
    );
  },
};

const harvey_ball_table = {
  label: '评分矩阵',
  summary: 'Judgements of options as filled quarters',
  title: '供应商乙没有短板，综合评价最高',
  note: '圆越满，评价越好',
  how: 'A ring of r 20 for every cell, and a slice of score / 4 turns from the top; a full score is a disc',
  draw() {
    const rows = [
      ['功能完整', 4, 3, 2],
      ['实施速度', 1, 4, 3],
      ['总体成本', 1, 3, 4],
      ['本地服务', 2, 4, 1],
      ['数据安全', 4, 3, 2],
    ];
    // An inner radius of 0 turns the ring part into a slice: a score of 3 fills 0 to 0.75 of a
    // turn. For a score of 4 the circle itself is filled and the second item is false, so the
    // drawing relies on false being left out.
    return optionTable(['供应商甲', '供应商乙（推荐）', '供应商丙'], rows, (score, centre) => [
      circle(...centre, 20, score === 4 ? NAVY : WHITE, outline(NAVY, 2)),
      score < 4 && ringPart(centre, [0, 20], [0, score / 4], NAVY),
    ]);
  },
};

const before_after = {
  label: '前后对照',
  summary: 'Old against new in words, 3-4 pairs',
  title: '报销从跑三趟变成拍一张照片',
  note: '新旧流程对照',
  how: 'Two panels of 520; the rows face each other, 124 apart; the old side is muted',
  draw() {
    // Each row is a pair, old first and new second, and each half is a strong line with a weak
    // line under it. The panels pick their half by position.
    const rows = [
      [
        ['手工贴票填单', '每次约 25 分钟'],
        ['拍照自动识别', '每次不到 2 分钟'],
      ],
      [
        ['三级纸面签字', '领导出差就要等'],
        ['手机一级审批', '小额单据自动通过'],
      ],
      [
        ['月底统一打款', '平均等 21 天'],
        ['审批后即到账', '平均等 2 天'],
      ],
    ];
    // Baseline of the strong line; the weak one is 36 lower. Three rows end at y 578, inside
    // panels that close at y 640, while a fourth at this spacing would start at 666.
    const y = (at) => 294 + at * 124;
    // The side, 0 or 1, does double duty: it shifts the panel by 632 and selects the half of each
    // row. The panels then cover x 64 to 584 and 696 to 1216.
    const panel = (name, side, [ground, strong, weak]) => {
      const x = 104 + side * 632;
      return group(
        name,
        rect(x - 40, 150, 520, 490, ground, { rx: 8 }),
        text(x, 208, name, inColour(HEADING, weak)),
        rows.map((row, at) => [
          text(x, y(at), row[side][0], { size: 28, fill: strong, bold: true }),
          text(x, y(at) + 36, row[side][1], inColour(BODY, weak)),
        ]),
      );
    };
    // The arrows follow the panels and run from x 608 to 672, leaving 24 free on both sides of the
    // gap. Their y comes from the same function as the rows, so they stay level with the words.
    return [
      panel('过去', 0, [SURFACE, MUTED, MUTED]),
      panel('现在', 1, [NAVY, WHITE, PALE]),
      each('Arrows', rows, (_, at) =>
        arrow(
          [
            [608, y(at) + 4],
            [672, y(at) + 4],
          ],
          ACCENT,
        ),
      ),
    ];
  },
};

/**
 * The constants' names become the keys of this object, so renaming a chart above also changes the
 * key it is found by.
 */
export const comparison = {
  column_chart,
  bar_chart,
  grouped_column_chart,
  butterfly_chart,
  diverging_bar_chart,
  dumbbell_chart,
  radar_chart,
  comparison_table,
  harvey_ball_table,
  before_after,
};
