// Charts of how things belong together.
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
  SURFACE,
  VALUE,
  WHITE,
} from '../pieces.mjs';
import { circle, group, icon, line, lines, outline, path, polygon, polyline, rect, text, tint } from '../svg.mjs';

const LARGE = { ...HEADING, size: 28 };

const tree_diagram = {
  label: '树状图',
  summary: 'An organisation or a question in 3 levels',
  title: '新设增长中心，直接向总经理汇报',
  note: '调整后的组织结构',
  how: 'Leaves are spread evenly; each parent stands above the middle of its children; links bend halfway',
  draw() {
    // Each unit has exactly two teams: the placing below puts them 96 to either side of the unit,
    // and a third would run into the next unit's space.
    const units = [
      ['产品中心', ['研发', '86 人'], ['设计', '14 人']],
      ['增长中心', ['市场', '22 人'], ['用户运营', '18 人']],
      ['交付中心', ['实施', '40 人'], ['客服', '35 人']],
    ];
    // Drops to half the height, goes across, then drops the rest. From 640,240 to 248,340 it bends
    // at y 290; for the middle unit the level stretch has no length and the link is straight.
    const link = ([x, y], [toX, toY]) =>
      path(['M', x, y, 'V', (y + toY) / 2, 'H', toX, 'V', toY], 'none', outline(PALE, 2));
    // Links meet the edges of cards that are placed by their centres: a unit at y 378 with height
    // 76 is entered at 340 and left at 416, and a team at 570 with height 108 is entered at 516.
    // Changing a card's height means moving these ends too.
    const unit = ([name, ...teams], at) => {
      const x = 248 + at * 392;
      return group(
        name,
        link([640, 240], [x, 340]),
        card([x, 378], [240, 76], name, at === 1 ? ACCENT : BLUE),
        teams.map((team, side) => [
          link([x, 416], [x - 96 + side * 192, 516]),
          card([x - 96 + side * 192, 570], [176, 108], team),
        ]),
      );
    };
    return [card([640, 202], [240, 76], '总经理', NAVY), units.map(unit)];
  },
};

const pyramid = {
  label: '金字塔',
  summary: '3-5 tiers that rest on each other',
  title: '塔尖 2% 的会员贡献了三成收入',
  note: '会员分层与经营重点',
  how: 'Tip at 360,156; the half width at a height y is (y - 156) * 0.6; tiers are 122 apart',
  draw() {
    const tiers = [
      ['2%', '核心会员', '贡献 30% 收入，一对一服务', ACCENT],
      ['13%', '忠诚会员', '贡献 38% 收入，新品优先体验', NAVY],
      ['35%', '活跃会员', '贡献 24% 收入，提高购买频次', BLUE],
      ['50%', '普通会员', '贡献 8% 收入，促成第二次购买', MUTED],
    ];
    // Returns the left and right end of the slope at one height. At y 156 both are the tip itself,
    // so the first tier becomes a triangle without a case of its own.
    const edge = (y) => [
      [360 - (y - 156) * 0.6, y],
      [360 + (y - 156) * 0.6, y],
    ];
    return tiers.map(([percent, name, detail, fill], at) => {
      // A tier is 116 high in a step of 122, which leaves a gap of 6. The fourth one runs from 522
      // to 638, where the pyramid is 578.4 wide.
      const [top, bottom] = [156 + at * 122, 272 + at * 122];
      // The bottom edge is reversed so that the corners go round the tier; left to right twice
      // would make the sides cross. The percent sits lower in the first tier, 92 rather than 68
      // down, where the triangle is wide enough for it.
      return group(
        name,
        polygon([...edge(top), ...edge(bottom).reverse()], fill),
        text(360, top + (at ? 68 : 92), percent, centred(LARGE, WHITE)),
        line(edge(bottom)[1][0] + 24, bottom, 1216, bottom, BORDER),
        text(760, top + 50, name, inColour(HEADING, at ? NAVY : ACCENT)),
        text(760, top + 86, detail, BODY),
      );
    });
  },
};

const matrix_2x2 = {
  label: '四象限',
  summary: 'Up to 10 items placed by two judgements',
  title: '先做两件价值高、难度低的事',
  note: '候选项目的价值与难度',
  how: 'The field runs from x 110 to 860 and from y 600 up to 160; an item lies at its two scores out of 10',
  reading: ['2 项', '本季度即可完成', '只改前端，|不动核心系统', '同时启动|智能补货的调研'],
  draw() {
    // Reading order: top left, top right, bottom left, bottom right. The first is therefore the
    // field of high worth and low effort, which gets the accent.
    const fields = ['马上做', '规划后做', '顺手做', '暂不做'];
    // Each item holds effort, then worth. The first two are drawn in the accent colour by
    // position, not by score, so the items that fall in the first field have to stay at the front.
    const items = [
      ['一键复购', 1.2, 7.9],
      ['到货提醒', 2.4, 6.3],
      ['智能补货', 6.8, 7.6],
      ['会员体系', 5.9, 6],
      ['界面换肤', 1.8, 2.2],
      ['自建物流', 7.6, 2.6],
    ];
    const field = (name, at) => {
      // Fields of 373 x 218 in steps of 377 and 222 leave gaps of 4 and end at 860 and 600, the
      // same bounds the scores use.
      const [x, y] = [110 + (at % 2) * 377, 160 + Math.floor(at / 2) * 222];
      return [
        rect(x, y, 373, 218, at ? SURFACE : ACCENT, at ? {} : tint(0.12)),
        text(x + 20, y + 38, name, inColour(HEADING, at ? MUTED : ACCENT)),
      ];
    };
    // One point of effort is 75 wide and one of worth 44 high, so scores of 1.2 and 7.9 land at
    // 200,252.4. A score of 5 falls on the gap between two fields.
    const item = ([name, effort, worth], at) => [
      circle(110 + effort * 75, 600 - worth * 44, 12, at < 2 ? ACCENT : BLUE),
      text(132 + effort * 75, 607 - worth * 44, name, BODY),
    ];
    return [
      each('Fields', fields, field),
      group(
        'Axes',
        arrow([
          [104, 606],
          [104, 156],
        ]),
        arrow([
          [104, 606],
          [864, 606],
        ]),
        lines(70, 372, ['价', '值'], LABEL),
        text(485, 638, '难度', centred(LABEL)),
      ),
      each('Items', items, item),
    ];
  },
};

const swot_analysis = {
  label: 'SWOT 分析',
  summary: 'Four fields of 2-3 points each',
  title: '用技术优势抓住出海的窗口期',
  note: '上排为内部因素，下排为外部因素',
  how: 'Four fields of 564 x 233, each with a coloured side of 120 for its letter',
  draw() {
    // The order fixes the place: the first two fill the upper row, which the note calls internal,
    // and the last two the lower row.
    const fields = [
      ['S', '优势', NAVY, ['能耗比同类产品低 18%', '核心部件全部自研', '老客户续约率 91%']],
      ['W', '劣势', MUTED, ['海外没有服务网点', '品牌知名度低', '交付周期长达十周']],
      ['O', '机会', ACCENT, ['多国提高能效标准', '东南亚新建工厂增多', '经销商主动寻求合作']],
      ['T', '威胁', BLUE, ['头部厂商开始降价', '关税政策不确定', '芯片供应偏紧']],
    ];
    return fields.map(([letter, name, fill, points], at) => {
      // Columns start at x 64 and 652, rows at y 150 and 407. With fields of 564 x 233 this leaves
      // gaps of 24 both ways and ends at 1216 and 640.
      const [x, y] = [64 + (at % 2) * 588, 150 + Math.floor(at / 2) * 257];
      return group(
        name,
        rect(x, y, 564, 233, SURFACE),
        rect(x, y, 120, 233, fill),
        text(x + 60, y + 114, letter, centred({ ...HEADING, size: 56 }, WHITE)),
        text(x + 60, y + 160, name, centred(BODY, WHITE)),
        points.map((point, row) => [
          circle(x + 156, y + 64 + row * 52, 4, fill),
          text(x + 174, y + 71 + row * 52, point, BODY),
        ]),
      );
    });
  },
};

const venn_diagram = {
  label: '韦恩图',
  summary: 'What 2-3 sets have in common',
  title: '三个条件都满足的，只有社区养老',
  note: '新业务的筛选标准',
  how: 'Three translucent circles of r 155, their centres 100 from 462,415; names stand in the parts that do not overlap',
  reading: ['1 / 12', '通过筛选的方向', '可以复用|现有的物业团队', '先在三个小区|试运营半年'],
  draw() {
    const sets = ['市场需要', '能够盈利', '我们擅长'];
    // Gives the point at a radius from the shared centre, in the direction of one set. Circles and
    // names use the same directions, so a name stays with its circle.
    const at = (radius, index) => around([462, 415], radius, index / 3);
    // The radii depend on each other. Circles of 155 with centres 100 out leave a common part that
    // reaches 55 from the middle, so the accent circle of 48 fits inside it. A name at 170 is 70
    // from its own centre but about 236 from the other two, outside both.
    return [
      each('Sets', sets, (_, index) => circle(...at(100, index), 155, BLUE, { ...tint(0.18), ...outline(BLUE, 2) })),
      each('Names', sets, (name, index) => text(at(170, index)[0], at(170, index)[1] + 8, name, centred(HEADING))),
      group('In common', circle(462, 415, 48, ACCENT), lines(462, 408, ['社区', '养老'], centred(VALUE, WHITE))),
    ];
  },
};

const hub_and_spoke = {
  label: '中心辐射图',
  summary: 'One core and 4-8 things around it',
  title: '一个会员账号，连通六个场景',
  note: '会员平台与周边业务',
  how: 'Satellites 215 from the centre 640,395, at equal angles; their words stand on the outer side',
  draw() {
    const spokes = [
      ['building-store', '门店', '扫码即享会员价'],
      ['device-mobile', '小程序', '积分实时到账'],
      ['truck', '配送', '每月四次免运费'],
      ['headset', '客服', '一眼看到全部订单'],
      ['gift', '礼品卡', '线上线下通用'],
      ['users', '社群', '新品抢先试用'],
    ];
    const spoke = ([symbol, name, detail], at) => {
      // The half step turns the ring so that three satellites fall on each side and none straight
      // above or below the hub, where words beside it would have no clear side.
      const [x, y] = around([640, 395], 215, (at + 0.5) / 6);
      // The two functions take the same arguments, a style and a colour, so one can stand in for
      // the other. The 68 is the satellite's radius of 48 plus a gap of 20. The split at 3 belongs
      // to the six in the line above; another number of spokes changes both.
      const [side, align] = at < 3 ? [x + 68, inColour] : [x - 68, flushRight];
      return group(
        name,
        line(640, 395, x, y, PALE, { 'stroke-width': 2 }),
        circle(x, y, 48, NAVY),
        icon(symbol, x - 24, y - 24, 48, WHITE),
        text(side, y - 6, name, align(HEADING, NAVY)),
        text(side, y + 26, detail, align(LABEL, MUTED)),
      );
    };
    // The hub comes after the spokes because each spoke line starts at the very centre; drawn
    // earlier, the hub would have lines across it.
    return [
      spokes.map(spoke),
      group('Hub', circle(640, 395, 96, ACCENT), text(640, 405, '会员账号', centred(LARGE, WHITE))),
    ];
  },
};

const layered_architecture = {
  label: '分层架构图',
  summary: '3-5 layers of up to 5 parts',
  title: '新增的服务层让各端共用一套能力',
  note: '系统架构',
  how: 'Layers 125 apart; the parts of a layer share the 976 from x 228 equally, with gaps of 12',
  draw() {
    // The names of the layers are keys that are not numbers, so Object.entries keeps them in
    // written order, from top to bottom. The second layer is picked out by its position.
    const layers = Object.entries({
      应用层: ['手机应用', '小程序', '门店收银', '管理后台'],
      服务层: ['会员', '商品', '订单', '库存', '营销'],
      数据层: ['业务数据库', '数据仓库', '实时计算'],
      基础层: ['云主机与网络', '监控与安全'],
    });
    return layers.map(([name, parts], level) => {
      // The width is a part's share before the gap. Four parts get 244 each and are drawn 232
      // wide, so the first runs from 228 to 460 and the last ends at 1192, 24 inside the panel.
      const [y, width] = [207 + level * 125, 976 / parts.length];
      // Spreading false adds nothing, so layers other than the second get rounded corners but no
      // tint.
      return group(
        name,
        rect(64, y - 57, 1152, 114, level === 1 ? ACCENT : SURFACE, { rx: 8, ...(level === 1 && tint(0.12)) }),
        text(96, y + 8, name, inColour(HEADING, level === 1 ? ACCENT : NAVY)),
        parts.map((part, at) =>
          card([222 + (at + 0.5) * width, y], [width - 12, 74], part, level === 1 ? ACCENT : NAVY),
        ),
      );
    });
  },
};

const fishbone_diagram = {
  label: '鱼骨图',
  summary: 'The causes of one problem, in 4-6 families',
  title: '交付延期的根源是需求反复变更',
  note: '原因分析，橙色为主因',
  how: 'The spine lies on y 395; bones lean 80 to the left over 180 of height; causes stand to the right of their bone',
  draw() {
    const families = Object.entries({
      人员: ['新人占四成', '关键岗位空缺'],
      需求: ['每周都有变更', '验收标准不清'],
      工具: ['构建耗时过长', '测试环境不足'],
      流程: ['评审排队', '上线窗口太少'],
      协作: ['接口约定太晚', '跨部门会议多'],
      外部: ['供应商延误', '合规要求更新'],
    });
    const bone = ([name, causes], at) => {
      // The first three families hang above the spine and the next three below, with feet at x
      // 220, 510 and 800 in both rows, so opposite bones meet on the spine.
      const [foot, side] = [220 + (at % 3) * 290, at < 3 ? -1 : 1];
      // Walks along a bone: 0 is its foot on the spine, 1 its far end. The family's card sits at
      // 1.13, just past the end, so its edge touches the bone.
      const along = (part) => [foot - 80 * part, 395 + side * 180 * part];
      const cause = (words, row) => {
        // Multiplying by side keeps the first cause uppermost in both halves: above the spine the
        // two causes lie at 0.67 and 0.33 of the bone, below it at 0.33 and 0.67. A third cause
        // above would land at -0.01, on the spine itself.
        const [x, y] = along(0.5 + side * (row - 0.5) * 0.34);
        return [
          circle(x, y, 5, BLUE),
          text(x + 20, y + 7, words, at === 1 && !row ? { ...BODY, fill: ACCENT, bold: true } : BODY),
        ];
      };
      return group(
        name,
        polyline([along(0), along(1)], PALE),
        card(along(1.13), [136, 48], name, at === 1 ? ACCENT : BLUE),
        causes.map(cause),
      );
    };
    // The spine follows the bones so that it covers their feet. It stops at 1036, the left edge of
    // the card that is 180 wide around 1126.
    return [
      families.map(bone),
      polyline(
        [
          [64, 395],
          [1036, 395],
        ],
        NAVY,
        6,
      ),
      card([1126, 395], [180, 120], ['交付平均', '延期 23 天'], NAVY),
    ];
  },
};

/**
 * Shorthand keys: the name of each constant is also the name under which its chart is exported.
 */
export const structure = {
  tree_diagram,
  pyramid,
  matrix_2x2,
  swot_analysis,
  venn_diagram,
  hub_and_spoke,
  layered_architecture,
  fishbone_diagram,
};
