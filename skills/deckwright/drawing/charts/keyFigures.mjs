// Charts that make a few numbers stick.
import {
  ACCENT,
  around,
  BLUE,
  BODY,
  BORDER,
  card,
  centred,
  each,
  flushRight,
  HEADING,
  inColour,
  LABEL,
  MUTED,
  NAVY,
  PALE,
  QUIET,
  ringPart,
  SURFACE,
  VALUE,
} from '../pieces.mjs';
import { group, icon, line, polyline, rect, text } from '../svg.mjs';

/**
 * Bold text style for large numbers. It returns a fresh plain object, so it can go straight to
 * text or through centred first.
 */
const figure = (size, fill) => ({ size, fill, bold: true });

const kpi_cards = {
  label: '指标卡',
  summary: '3-4 headline figures with their change',
  title: '规模与口碑都在提升，只有毛利率下滑',
  note: '2025 年主要指标',
  how: 'Four cards of 270, 294 apart: name, figure, unit, change; one judgement beneath them all',
  draw() {
    const figures = [
      ['coin', '收入', '9.3', '亿元', '同比 +31%'],
      ['users', '付费客户', '4,280', '家', '同比 +22%'],
      ['heart', '续约率', '91%', '按合同金额', '提高 4 个百分点'],
      ['chart-pie', '毛利率', '32%', '全部业务', '下降 2 个百分点'],
    ];
    // x is the left edge of the words; the card begins 24 before it and the rule stops 24 short of
    // the card's right edge. Four tiles fill the width from x 64 to 1216.
    const tile = ([symbol, name, value, unit, change], at) => {
      // The accent marks the fourth figure by position, the one that fell, so reordering the
      // figures means changing this index.
      const [x, colour] = [88 + at * 294, at === 3 ? ACCENT : NAVY];
      return group(
        name,
        rect(x - 24, 150, 270, 360, SURFACE, { rx: 8 }),
        icon(symbol, x, 182, 36, colour),
        text(x + 48, 208, name, HEADING),
        text(x, 330, value, figure(64, colour)),
        text(x, 368, unit, inColour(LABEL, MUTED)),
        line(x, 416, x + 222, 416, BORDER),
        text(x, 468, change, inColour(BODY, colour)),
      );
    };
    // card takes a middle and a size: the band covers x 64 to 1216, in line with the outer tiles,
    // and starts at y 534, 24 below them.
    return [
      figures.map(tile),
      card([640, 587], [1152, 106], '增长的质量是明年的重点：在保持续约率的同时，把毛利率拉回 35%', NAVY),
    ];
  },
};

const hero_number = {
  label: '大数字',
  summary: 'One figure to remember, with its base',
  title: '开户不再需要等待',
  note: '企业开户的平均用时',
  how: 'The figure takes the left half; bars on one scale (length = minutes * 5) give it a base',
  draw() {
    // The same minutes feed the labels and the bar lengths: 480, 275 and 40. The large 8 and the
    // "one twelfth" (8 of 96) are written separately below and have to be kept in step.
    const bars = [
      ['过去', 96, PALE],
      ['行业平均', 55, PALE],
      ['现在', 8, ACCENT],
    ];
    // The unit stands at a fixed x of 296, which leaves 200 for the figure. That suits one digit
    // at size 280; a longer number needs the unit moved.
    return [
      text(96, 450, '8', figure(280, ACCENT)),
      text(296, 450, '分钟', figure(64, ACCENT)),
      text(104, 530, '只有过去的十二分之一', figure(32, NAVY)),
      each('Bases', bars, ([name, minutes, fill], at) => [
        text(700, 250 + at * 120, `${name} ${minutes} 分钟`, BODY),
        rect(700, 266 + at * 120, minutes * 5, 36, fill),
      ]),
    ];
  },
};

const gauge_chart = {
  label: '仪表盘',
  summary: 'Progress towards one goal',
  title: '前三季度已完成全年目标的 82%',
  note: '年度销售目标的完成进度',
  how: 'Half a ring around 462,540, radii 230 and 310; a share s ends at angle a = pi*(s - 0.5) from the top',
  reading: ['+7 点', '领先于时间进度', '两个大单|提前到九月签约', '第四季度|重点转向回款'],
  draw() {
    const centre = [462, 540];
    // Converts a share of the goal into turns from the top: 0 is -0.25 at the left, a half is 0 at
    // the top, 1 is 0.25 at the right, and 0.82 comes to 0.16.
    const turn = (part) => part / 2 - 0.25;
    // The grey track spans the full half ring and the progress is painted over it. The mark for
    // 75% of the year runs from radius 216 to 330, so it sticks out of the ring on both sides. 82%
    // also stands in the text and as 9.84 of 12, so all of these change together.
    return [
      group(
        'Track and progress',
        ringPart(centre, [230, 310], [turn(0), turn(1)], BORDER),
        ringPart(centre, [230, 310], [turn(0), turn(0.82)], ACCENT),
      ),
      group(
        'Mark',
        polyline([around(centre, 216, turn(0.75)), around(centre, 330, turn(0.75))], NAVY),
        text(706, 296, '时间进度 75%', inColour(VALUE, NAVY)),
      ),
      text(462, 490, '82%', centred(figure(104, NAVY))),
      text(462, 538, '已完成 9.84 亿元', centred(BODY)),
      each(
        'Ends',
        [
          [192, '0'],
          [732, '12 亿元'],
        ],
        ([x, words]) => text(x, 574, words, centred(LABEL, MUTED)),
      ),
    ];
  },
};

const bullet_chart = {
  label: '目标达成图',
  summary: '3-6 results against their targets',
  title: '四项目标完成三项，新客数还差两成',
  note: '实际值与目标值，竖线为目标',
  how: 'Every target stands at x 700; bar length = actual / target * 480, so unlike units can be compared',
  reading: ['80%', '新客目标的完成率', '上半年的投放|推迟了两个月', '把剩余预算|集中到老客推荐'],
  draw() {
    // Name, actual, target and unit. The target divides the actual value, so it must be above 0.
    const rows = [
      ['收入', 9.3, 8.5, '亿元'],
      ['利润', 1.04, 1, '亿元'],
      ['门店数', 512, 500, '家'],
      ['新客数', 48, 60, '万人'],
    ];
    return rows.map(([name, actual, target, unit], at) => {
      // Reaching the target exactly counts as met; only a value below it takes the accent.
      const [y, colour] = [180 + at * 118, actual < target ? ACCENT : BLUE];
      // A full 480 from x 220 ends at 700, right under the target mark. 48 of 60 gives a bar of
      // 384 and 80%; 9.3 of 8.5 gives about 525 and 109%. The pale track is 560 long, so results
      // up to about 116% stay on it.
      return group(
        name,
        text(64, y + 22, name, HEADING),
        text(64, y + 50, `${actual} / ${target} ${unit}`, QUIET),
        rect(220, y, 560, 56, SURFACE),
        rect(220, y + 14, (actual / target) * 480, 28, colour),
        line(700, y - 6, 700, y + 62, NAVY, { 'stroke-width': 4 }),
        text(864, y + 36, `${Math.round((actual / target) * 100)}%`, flushRight(HEADING, colour)),
      );
    });
  },
};

const pictogram = {
  label: '象形图',
  summary: 'Small counts as rows of icons',
  title: '同样的货量，现在只要一半的车',
  note: '每天发出的货车，每个图标代表 10 辆',
  how: 'One icon per unit, 92 apart; whole icons only, with the exact figure beside the row',
  draw() {
    // The number is a count of icons, each worth ten lorries, not the number of lorries.
    const rows = [
      ['2023 年', 10, PALE],
      ['2024 年', 8, BLUE],
      ['2025 年', 5, ACCENT],
    ];
    return rows.map(([year, length, colour], row) => {
      const y = 184 + row * 160;
      // `length` is both the icon count and the size of the array. It must be whole: 4.5 would
      // draw four icons while the words said 45. Ten icons end at x 1208, about the full width.
      // The last row yields false instead of a rule, so rules appear only between rows.
      return group(
        year,
        text(64, y + 20, year, inColour(BODY, MUTED)),
        text(64, y + 72, `${length * 10} 辆`, figure(44, row === 2 ? ACCENT : NAVY)),
        Array.from({ length }, (_, at) => icon('truck', 300 + at * 92, y, 80, colour)),
        row < 2 && line(64, y + 120, 1216, y + 120, BORDER),
      );
    });
  },
};

export const keyFigures = { kpi_cards, hero_number, gauge_chart, bullet_chart, pictogram };
