// Charts of steps and schedules.
import {
  ACCENT,
  around,
  arrow,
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
  WHITE,
} from '../pieces.mjs';
import { circle, group, icon, line, lines, path, polygon, polyline, rect, text } from '../svg.mjs';

const chevron_process = {
  label: '步骤流程',
  summary: '3-5 steps in a row, each with its result',
  title: '四步完成上线，全程八周',
  note: '实施步骤与交付成果',
  how: 'Four arrows, 284 apart, with a tip of 32; the words of a step begin under its arrow',
  draw() {
    const steps = [
      ['调研', '第 1–2 周', ['访谈五个部门', '梳理现有流程', '确定验收标准'], '需求清单'],
      ['配置', '第 3–5 周', ['搭建测试环境', '导入历史数据', '对接财务系统'], '可用的系统'],
      ['试点', '第 6–7 周', ['两家门店先用', '每天收集问题', '培训关键用户'], '试点报告'],
      ['推广', '第 8 周', ['全部门店切换', '驻场支持一周', '移交运维团队'], '验收单'],
    ];
    return steps.map(([name, time, tasks, result], at) => {
      const x = 64 + at * 284;
      // Clockwise from the upper left; the last point is the notch. Since the tip reaches 300 and
      // the next arrow's notch lies at 284 + 32 = 316, the tip enters the notch and leaves a gap
      // of 16.
      const corners = [
        [x, 170],
        [x + 268, 170],
        [x + 300, 220],
        [x + 268, 270],
        [x, 270],
        [x + 32, 220],
      ];
      // The accent belongs to the third step by index. Three tasks have baselines at y 382, 426
      // and 470; the result box starts at 524, so a longer list would crowd it.
      return group(
        name,
        polygon(corners, at === 2 ? ACCENT : NAVY),
        text(x + 56, 230, `${at + 1} ${name}`, { size: 28, fill: WHITE, bold: true }),
        text(x + 32, 330, time, inColour(HEADING, BLUE)),
        tasks.map((task, row) => text(x + 32, 382 + row * 44, task, BODY)),
        rect(x + 8, 524, 260, 104, SURFACE, { rx: 8 }),
        text(x + 32, 562, '交付', QUIET),
        text(x + 32, 600, result, HEADING),
      );
    });
  },
};

const timeline = {
  label: '时间轴',
  summary: '4-7 dated events',
  title: '十年间，从一家小店走到海外',
  note: '发展历程',
  how: 'Events 216 apart on the line at y 395, above and below in turn, so that each has room',
  draw() {
    const events = [
      ['2015', '第一家店开业', '三个人，四十平方米'],
      ['2018', '自建烘焙工厂', '品质从此稳定'],
      ['2020', '小程序上线', '一半订单来自线上'],
      ['2023', '门店突破五百家', '覆盖四十个城市'],
      ['2025', '走向海外', '首店开在新加坡'],
    ];
    const event = ([year, name, detail], at) => {
      // Even indexes put their words above the line and odd ones below. Events on the same side
      // are therefore 432 apart, twice the spacing of the dots.
      const [x, top, colour] = [100 + at * 216, at % 2 ? 476 : 196, at === 4 ? ACCENT : NAVY];
      // The stem runs along the whole block of words: up to its top when above, down to 588 when
      // below. It is drawn before the dot so that the dot covers where it meets the line.
      return group(
        year,
        line(x, 395, x, at % 2 ? top + 112 : top, PALE, { 'stroke-width': 2 }),
        circle(x, 395, 12, colour),
        text(x + 20, top + 34, year, { size: 40, fill: colour, bold: true }),
        text(x + 20, top + 74, name, HEADING),
        text(x + 20, top + 106, detail, inColour(LABEL, MUTED)),
      );
    };
    // The long arrow comes first so that the dots lie on top of it.
    return [
      arrow([
        [64, 395],
        [1216, 395],
      ]),
      events.map(event),
    ];
  },
};

const gantt_chart = {
  label: '甘特图',
  summary: 'Up to 8 tasks on a calendar, with milestones',
  title: '系统开发决定了能否在八月发布',
  note: '项目排期与负责人',
  how: 'A month is 112 wide from x 320; a bar runs from its start to its end in months; rows 72 apart',
  draw() {
    // Name, owner, start and end, counted in months from the beginning of January. A whole number
    // is thus the first day of a month: 2 to 5.5 means from early March to mid-June.
    const tasks = [
      ['需求确认', '产品', 0, 1],
      ['方案设计', '设计', 0.5, 2.5],
      ['系统开发', '研发', 2, 5.5],
      ['数据迁移', '数据', 3.5, 5],
      ['测试与试点', '质量', 5.5, 7.5],
    ];
    const months = [0, 1, 2, 3, 4, 5, 6, 7];
    // Left edge of a month. Month 8, the end of August, falls at x 1216, the right edge of the
    // rules in these charts.
    const x = (month) => 320 + month * 112;
    const y = (row) => 240 + row * 72;
    // Month names sit half a month in, at the middle of their column, and the grid gets an extra 8
    // to close the last one. The release has a name but neither owner nor bar: it takes row 5, and
    // its diamond stands at 7.5, mid-August. The diamond's row is fixed, so adding a task means
    // moving it down as well.
    return [
      each('Months', months, (month) => text(x(month + 0.5), 180, `${month + 1}月`, centred(LABEL))),
      each('Grid', [...months, 8], (month) => line(x(month), 198, x(month), 636, BORDER)),
      each('Tasks', [...tasks, ['正式发布']], ([name], row) => text(64, y(row) + 7, name, BODY)),
      each('Owners', tasks, ([, owner], row) => text(296, y(row) + 7, owner, flushRight(QUIET))),
      each('Bars', tasks, ([, , from, to], row) =>
        rect(x(from), y(row) - 18, x(to) - x(from), 36, row === 2 ? ACCENT : BLUE, { rx: 6 }),
      ),
      group(
        'Milestone',
        path(['M', x(7.5), y(5) - 18, 'l 18 18 -18 18 -18 -18 Z'], NAVY),
        text(x(7.5) - 30, y(5) + 6, '8月15日', flushRight(VALUE, NAVY)),
      ),
    ];
  },
};

const funnel_chart = {
  label: '漏斗图',
  summary: 'What is lost at each of 3-6 stages',
  title: '从加购到下单，流失了六成用户',
  note: '各环节人数（万人）与上一步的转化率',
  how: 'Bars centred on x 470, width = value * 6; the pale shapes between them show the loss',
  reading: ['40%', '加购后下单的比例', '运费到结算时|才第一次出现', '在商品页|直接显示到手价'],
  draw() {
    const stages = Object.entries({ 访问: 100, 浏览商品: 76, 加入购物车: 50, 下单: 20, 支付: 17 });
    const y = (at) => 164 + at * 100;
    // The left and right ends of a stage's width at a given height, half the width on either side
    // of x 470: 50 gives x 320 and 620.
    const edge = (at, top) => [
      [470 - stages[at][1] * 3, top],
      [470 + stages[at][1] * 3, top],
    ];
    // Share of a stage that reaches the next one: 20 of 50 is 40%. It reads the entry after `at`,
    // so it must not be called for the last stage.
    const rate = (at) => `${Math.round((stages[at + 1][1] / stages[at][1]) * 100)}%`;
    // One gap fewer than there are stages; this list has to grow or shrink with them.
    const gaps = [0, 1, 2, 3];
    // Each loss shape fills the 40 between two bars. The lower edge is reversed so that the
    // outline runs around the shape; left to right twice would make its sides cross.
    return [
      each('Losses', gaps, (at) => polygon([...edge(at, y(at) + 60), ...edge(at + 1, y(at + 1)).reverse()], SURFACE)),
      each('Stages', stages, ([, value], at) => rect(470 - value * 3, y(at), value * 6, 60, at === 3 ? ACCENT : NAVY)),
      each('Names', stages, ([name], at) => text(64, y(at) + 37, name, BODY)),
      each('Values', stages, ([, value], at) => text(470, y(at) + 38, value, centred(HEADING, WHITE))),
      each('Rates', gaps, (at) => text(470, y(at) + 86, `↓ ${rate(at)}`, centred(QUIET))),
    ];
  },
};

const cycle_diagram = {
  label: '循环图',
  summary: '3-6 steps that feed each other',
  title: '用户越多，产品越好，增长就越快',
  note: '增长飞轮',
  how: 'Centre 640,395, radii 130 and 220; each quarter ends in a tip that reaches into the next',
  draw() {
    const steps = [
      ['更多用户', '口碑带来六成新客', ACCENT],
      ['更多数据', '每天新增百万次反馈', NAVY],
      ['更准的推荐', '点击率每季提高一成', BLUE],
      ['更好的体验', '次月留存达到 58%', MUTED],
    ];
    const centre = [640, 395];
    // A triangle from radius 114 to 236, wider than the ring, with its point 0.04 of a turn ahead.
    // Its base starts 0.002 before the joint, so it overlaps its own quarter and no seam shows.
    const tip = (turn, fill) =>
      polygon(
        [around(centre, 236, turn - 0.002), around(centre, 178, turn + 0.04), around(centre, 114, turn - 0.002)],
        fill,
      );
    const words = ([name, detail], at) => {
      // The number sits slightly past the middle of its quarter, at 0.56, because the tip of the
      // previous step covers the beginning.
      const [x, y] = around(centre, 175, (at + 0.56) / 4);
      // The first two quarters lie on the right, so their words start at x 900; the other two end
      // at x 380. The number's height decides between the upper and the lower pair. inColour and
      // flushRight are called alike here, which lets one variable choose the alignment.
      const [side, top, align] = [at < 2 ? 900 : 380, y < 395 ? 250 : 520, at < 2 ? inColour : flushRight];
      return [
        text(x, y + 11, at + 1, { size: 32, fill: WHITE, bold: true, anchor: 'middle' }),
        text(side, top, name, align({ ...HEADING, size: 28 }, at ? NAVY : ACCENT)),
        text(side, top + 38, detail, align(BODY, MUTED)),
      ];
    };
    // The tips wait until the whole ring is drawn, because each lies on the quarter after its own,
    // and that quarter would otherwise cover it. The last tip, at a full turn, reaches over the
    // first quarter.
    return [
      each('Ring', steps, ([, , fill], at) => ringPart(centre, [130, 220], [at / 4, (at + 1) / 4], fill)),
      each('Tips', steps, ([, , fill], at) => tip((at + 1) / 4, fill)),
      each('Steps', steps, words),
      text(640, 405, '增长飞轮', centred({ ...HEADING, size: 28 })),
    ];
  },
};

const flowchart = {
  label: '判断流程图',
  summary: 'A procedure with 1-3 decisions',
  title: '小额退款自动通过，只有例外交给人工',
  note: '退款处理规则',
  how: 'The usual way runs straight along y 260; exceptions branch downwards; arrows end at the edge of a shape',
  draw() {
    // A diamond from its top corner, 110 to either side and 80 up and down around y 260. Its
    // corners are where the arrows below start and end.
    const decision = (x, words) => [
      path(['M', x, 180, 'l 110 80 -110 80 -110 -80 Z'], PALE),
      text(x, 267, words, centred(BODY)),
    ];
    // These points are worked out by hand from the shapes: 310 is 420 - 110, the left corner of
    // the first diamond, and 490 is the top of a card of 80 centred at 530. Moving a shape means
    // correcting its arrows. The way with three points carries an approved manual case right and
    // then up to the refund card.
    const ways = [
      [
        [224, 260],
        [310, 260],
      ],
      [
        [530, 260],
        [650, 260],
      ],
      [
        [870, 260],
        [1016, 260],
      ],
      [
        [420, 340],
        [420, 490],
      ],
      [
        [760, 340],
        [760, 490],
      ],
      [
        [860, 530],
        [1116, 530],
        [1116, 300],
      ],
      [
        [660, 530],
        [520, 530],
      ],
    ];
    // Position and word for the arrows that leave a decision or the manual check. On level arrows
    // the baseline is 14 above the line; beside the downward ones the word stands 22 to the right.
    const answers = [
      [590, 246, '是'],
      [940, 246, '是'],
      [442, 420, '否'],
      [782, 420, '否'],
      [980, 516, '通过'],
      [590, 516, '不通过'],
    ];
    // The arrow is wrapped in a function of one argument on purpose: passed directly, it would
    // also receive the index, and its second argument is a colour.
    return [
      group('Steps', card([144, 260], [160, 80], '提交申请', NAVY), card([1116, 260], [200, 80], '立即退款', ACCENT)),
      group('Decisions', decision(420, '七天以内？'), decision(760, '低于 200 元？')),
      group('Exceptions', card([420, 530], [200, 80], '说明原因并关闭'), card([760, 530], [200, 80], '客服人工审核')),
      each('Ways', ways, (points) => arrow(points)),
      each('Answers', answers, ([x, y, word]) => text(x, y, word, centred(VALUE, BLUE))),
    ];
  },
};

const swimlane = {
  label: '泳道图',
  summary: 'Who does which step, 2-4 parties',
  title: '一份合同要交接四次，最久的是法务审核',
  note: '合同签署流程与平均用时',
  how: 'Lanes 166 apart; every step takes the next column (200 apart) in the lane of its owner',
  draw() {
    // The first number is the lane, counted from the top; the place in the list is the column.
    // Inserting a step shifts all later ones to the right.
    const steps = [
      [0, '起草合同', '1 天'],
      [1, '条款审核', '6 天'],
      [2, '核对账期', '2 天'],
      [1, '盖章', '1 天'],
      [0, '寄给客户', '1 天'],
    ];
    const y = (lane) => 229 + lane * 166;
    // Middle of a step's card: the third step, at index 2 in lane 2, stands at 700,561.
    const place = (at) => [300 + at * 200, y(steps[at][0])];
    // Joins a step to the next with a bent arrow, so `at` must stop one short of the last step.
    const handOver = (at) => {
      const [[x, from], [toX, to]] = [place(at), place(at + 1)];
      // Leaves at the card's right edge, 72 from its middle, turns 22 further on and keeps the
      // remaining 34 of the gap for the run into the next card. From the first step that is
      // 372,229, then 394,229, 394,395 and 428,395.
      return arrow([
        [x + 72, from],
        [x + 94, from],
        [x + 94, to],
        [toX - 72, to],
      ]);
    };
    // The lanes form the ground and come before the cards. The accent falls on index 1, the
    // six-day check. Five steps make four hand-overs, the number given in the title.
    return [
      each('Lanes', ['销售', '法务', '财务'], (name, lane) => [
        rect(64, y(lane) - 79, 1152, 158, SURFACE),
        rect(64, y(lane) - 79, 112, 158, NAVY),
        text(120, y(lane) + 8, name, centred(HEADING, WHITE)),
      ]),
      each('Steps', steps, ([, ...words], at) => card(place(at), [144, 92], words, at === 1 ? ACCENT : PALE)),
      each('Hand-overs', [0, 1, 2, 3], handOver),
    ];
  },
};

const journey_map = {
  label: '用户旅程图',
  summary: 'Doing, feeling and remedy over 4-6 stages',
  title: '候诊是整个就医过程的最低点',
  note: '门诊患者的旅程',
  how: 'Stages 208 apart; the feeling from 1 to 5 lies at y = 540 - score * 44',
  draw() {
    const stages = [
      ['预约', '手机上选号', 4, '推荐合适科室'],
      ['报到', '窗口排队取号', 3, '到院自动报到'],
      ['候诊', '平均等 52 分钟', 1, '推送预计时间'],
      ['就诊', '与医生交流', 4.5, '提前填写病史'],
      ['取药', '缴费后再排队', 2.5, '药品配送到家'],
    ];
    const x = (at) => 280 + at * 208;
    // A higher score means a smaller y: 4.5 lies at y 342 and 1 at y 496. With a face of radius 26
    // the lowest one ends at 522, clear of the rule at 544.
    const points = stages.map(([, , score], at) => [x(at), 540 - score * 44]);
    // The limits themselves belong to the lower face: 3 and 2.5 are neutral, 4 smiles, and 2 or
    // less is sad.
    const face = (score) => (score > 3 ? 'mood-smile' : score > 2 ? 'mood-empty' : 'mood-sad');
    const colour = (at) => (at === 2 ? ACCENT : NAVY);
    // The curve is drawn first, and a white disc then hides it behind each face so that the line
    // does not run through the icon. The points carry only coordinates, so the score is looked up
    // again by index.
    return [
      each(
        'Rows',
        [
          [265, '行为'],
          [427, '感受'],
          [603, '改进'],
        ],
        ([y, name]) => text(64, y, name, HEADING),
      ),
      each('Stages', stages, ([name], at) => card([x(at), 180], [200, 56], name, colour(at))),
      each('Doing', stages, ([, doing], at) => text(x(at), 264, doing, centred(BODY))),
      each('Rules', [296, 544], (y) => line(64, y, 1216, y, BORDER)),
      polyline(points, PALE, 4),
      each('Feelings', points, ([left, top], at) => [
        circle(left, top, 26, WHITE),
        icon(face(stages[at][2]), left - 26, top - 26, 52, colour(at)),
      ]),
      each('Remedies', stages, ([, , , remedy], at) => text(x(at), 602, remedy, centred(BODY))),
    ];
  },
};

const staircase = {
  label: '阶梯图',
  summary: '3-5 levels of maturity, and where we stand',
  title: '我们处在第二级，明年迈向预测',
  note: '数据能力的四个阶段',
  how: 'Steps 288 apart, each 96 higher than the one before, all standing on y 640',
  draw() {
    const levels = [
      ['记录', ['数据散在表格里', '靠人工汇总'], BLUE],
      ['看见', ['口径统一', '报表每天更新'], ACCENT],
      ['预测', ['提前一周知道销量', '异常自动提醒'], NAVY],
      ['自动决策', ['系统自行补货调价', '人只处理例外'], NAVY],
    ];
    const step = ([name, details, fill], at) => {
      // Each top is 96 higher than the last, and the height is whatever remains down to 640: 170
      // for the first step and 458 for the fourth.
      const [x, top] = [64 + at * 288, 470 - at * 96];
      // 282 of the 288 is filled, which leaves a gap of 6 between steps.
      return group(
        name,
        rect(x, top, 282, 640 - top, fill),
        text(x + 24, top + 52, `${at + 1} ${name}`, { size: 28, fill: WHITE, bold: true }),
        lines(x + 24, top + 98, details, inColour(BODY, WHITE)),
      );
    };
    // The flag is placed by hand over the second step, which starts at x 352 with its top at y
    // 374; the icon ends 12 above it. When the position changes, move the flag, its words and the
    // accent in the levels.
    return [
      levels.map(step),
      group('Where we are', icon('flag', 372, 322, 40, ACCENT), text(420, 352, '当前位置', inColour(HEADING, ACCENT))),
    ];
  },
};

export const processes = {
  chevron_process,
  timeline,
  gantt_chart,
  funnel_chart,
  cycle_diagram,
  flowchart,
  swimlane,
  journey_map,
  staircase,
};
