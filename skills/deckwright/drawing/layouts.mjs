// The three layouts: each brings its colours, its motif and its content page; the other pages are arranged alike.
import { circle, DASHED, group, line, outline, rect, SANS, text, tint, writePage } from './svg.mjs';

const WHITE = '#FFFFFF';

/**
 * The keys of `colours` reach the motif, the frame and the design spec, while `anchor` holds the
 * ground and text colours of the cover, chapter and closing page alone. Without a `titleFamily`,
 * titles inherit the sans family set on the page's root element.
 */
const spotlight = {
  label: '聚光',
  summary: 'Night blue with golden rings and large type, for the general style: launches, talks, lessons',
  keywords: ['发布会', '演讲', '科技', '深色', 'launch', 'dark'],
  colours: {
    bg: '#0E1526',
    surface: '#1A2440',
    primary: '#3B5BDB',
    accent: '#FFC247',
    secondary_accent: '#62C6E8',
    text: '#F4F6FB',
    text_secondary: '#A9B4CC',
    border: '#2E3A5C',
  },
  anchor: { ground: '#0E1526', strong: '#F4F6FB', weak: '#A9B4CC' },
  heading: '#F4F6FB',
  sizes: { cover: 64, title: 38, body: 24 },
  radius: 16,
  patterns: 'One focus per page: a statement, a hero figure, three reasons, a picture on one half.',
  // The discs are translucent and share a centre, so the colour deepens in steps towards the
  // middle. The small dot sits on the golden ring at 45 degrees: 200 × sin 45° is about 141, which
  // gives 1040 + 141 = 1181 and 360 − 141 = 219. The ring's left edge, 1040 − 200 = 840, is the
  // limit for text that the design spec states.
  motif: ({ primary, accent }) => [
    [200, 150, 100].map((radius) => circle(1040, 360, radius, primary, tint(0.28))),
    circle(1040, 360, 200, 'none', outline(accent, 2)),
    circle(1040, 360, 48, accent),
    circle(1181, 219, 10, accent),
  ],
  frame: ({ primary, accent }) => [circle(1188, 76, 28, primary, tint(0.4)), circle(1188, 76, 10, accent)],
  contentBottom: 640,
};

const ledger = {
  label: '简报',
  summary: 'White and navy with rising bars, for the consultant style: reports, reviews, plans',
  keywords: ['汇报', '总结', '商务', '数据', 'report', 'business'],
  colours: {
    bg: WHITE,
    surface: '#F3F6F9',
    primary: '#16324F',
    accent: '#D9622B',
    secondary_accent: '#3D7EA6',
    text: '#1C2733',
    text_secondary: '#5B6875',
    border: '#D9E0E7',
  },
  anchor: { ground: '#16324F', strong: WHITE, weak: '#A9C6D9' },
  heading: '#16324F',
  sizes: { cover: 56, title: 32, body: 20 },
  radius: 8,
  patterns: 'A chart on two thirds with its reading beside it; key figures; tables with thin rules.',
  // Bars start at x 880, 968 and 1056 with opacities 0.4, 0.6 and 0.8; the accent bar continues
  // the same step of 88 at x 1144. Each y is 720 minus the height, so all stand on the page's
  // lower edge.
  motif: ({ secondary_accent, accent }) => [
    [160, 260, 380].map((height, at) =>
      rect(880 + at * 88, 720 - height, 72, height, secondary_accent, tint((at + 2) / 5)),
    ),
    rect(1144, 180, 72, 540, accent),
  ],
  // The rule at y 658 runs between the end of the content area at 640 and the footer's baseline at
  // 684.
  frame: ({ primary, accent, border }) => [
    rect(0, 0, 1280, 10, primary),
    rect(64, 0, 72, 10, accent),
    line(64, 658, 1216, 658, border),
  ],
  contentBottom: 640,
};

const boardroom = {
  label: '决策',
  summary: 'White and deep green with serif titles, for the top consulting style: boards, investors, strategy',
  keywords: ['战略', '董事会', '咨询', '投资', 'strategy', 'board'],
  colours: {
    bg: WHITE,
    surface: '#F1F6F3',
    primary: '#14493C',
    accent: '#B7791F',
    secondary_accent: '#4E9A7F',
    text: '#1B2A25',
    text_secondary: '#586A63',
    border: '#D6E2DC',
  },
  anchor: { ground: WHITE, strong: '#14493C', weak: '#586A63' },
  heading: '#14493C',
  titleFamily: 'Georgia, SimSun, serif',
  sizes: { cover: 48, title: 30, body: 20 },
  radius: 0,
  patterns: 'One annotated exhibit per page, and its consequence in the band beneath (`{{TAKEAWAY}}`, 52 characters).',
  // Subtracting the size from 504 keeps the lower left corner of each outlined square at (928,
  // 504), and the filled square ends there too, since 456 + 48 = 504. They therefore grow from one
  // corner up and to the right.
  motif: ({ primary, secondary_accent, accent }) => [
    rect(864, 0, 416, 720, primary),
    [288, 208, 128].map((size) => rect(928, 504 - size, size, size, 'none', outline(secondary_accent))),
    rect(928, 456, 48, 48, accent),
  ],
  // The takeaway band fills y 580 to 640, which is why this layout's `contentBottom` is 560:
  // content ends 20 above the band. Moving one means moving the other.
  frame: ({ primary, surface }) => [
    line(64, 134, 1216, 134, primary),
    rect(64, 580, 1152, 60, surface),
    text(88, 617, '{{TAKEAWAY}}', { size: 20, fill: primary, bold: true }),
  ],
  contentBottom: 560,
};

/**
 * These keys become the layouts' folder names and their entries in the index.
 */
export const LAYOUTS = { spotlight, ledger, boardroom };

/**
 * An undefined `family` is left out when the page is written, so the text falls back to the root's
 * font.
 */
const titleStyle = (layout, size, fill) => ({ size, fill, bold: true, family: layout.titleFamily });

/** Cover, chapter and closing page: the motif on the right, and on the left a title between its smaller lines. */
function anchorPage(layout, { number, title, below, foot = [] }) {
  const { ground, strong, weak } = layout.anchor;
  const { accent } = layout.colours;
  // The motif comes straight after the ground so that text is painted over it. A chapter's number
  // takes the place of the accent rule, and its title is 8 smaller than the cover's, for example
  // 56 instead of 64 in `spotlight`. Foot lines have baselines 596 and 628; an empty `foot` adds
  // nothing.
  return writePage(
    ground,
    group('Motif', layout.motif(layout.colours)),
    number ? text(96, 250, number, titleStyle(layout, 96, accent)) : rect(96, 236, 64, 6, accent),
    text(96, 344, title, titleStyle(layout, layout.sizes.cover - (number ? 8 : 0), strong)),
    text(96, 408, below, { size: 24, fill: weak }),
    foot.map((words, row) => text(96, 596 + row * 32, words, { size: 18, fill: weak })),
  );
}

function contentsPage(layout) {
  const { bg, surface, accent, border, text_secondary } = layout.colours;
  const item = (number) => {
    // The four items get y 164, 292, 420 and 548, and the offsets below are measured from there.
    // The last item has no rule beneath it: its `false` is filtered out by `group`.
    const y = 36 + number * 128;
    return group(
      `Item ${number}`,
      text(480, y + 12, `0${number}`, titleStyle(layout, 40, accent)),
      text(572, y - 4, `{{ITEM_${number}}}`, titleStyle(layout, 28, layout.heading)),
      text(572, y + 30, `{{ITEM_${number}_NOTE}}`, { size: 18, fill: text_secondary }),
      number < 4 && line(480, y + 66, 1216, y + 66, border),
    );
  };
  const side = [rect(0, 0, 400, 720, surface), rect(96, 276, 64, 6, accent)];
  return writePage(bg, side, text(96, 372, '目录', titleStyle(layout, 56, layout.heading)), [1, 2, 3, 4].map(item));
}

function contentPage(layout) {
  const { bg, border, text_secondary: fill } = layout.colours;
  // The dashed box ends at the layout's `contentBottom`, and its label is centred in it: the
  // middle is 75 + contentBottom / 2, and 7 more lowers the baseline so the words look centred,
  // for example 402 for 640. The group's name is written into the SVG as a comment, where it tells
  // the reader what to replace.
  return writePage(
    bg,
    group('Frame', layout.frame(layout.colours)),
    text(64, 82, '{{PAGE_TITLE}}', titleStyle(layout, layout.sizes.title, layout.heading)),
    text(64, 118, '{{PAGE_NOTE}}', { size: 18, fill }),
    group(
      'The content area: replace this group',
      rect(64, 150, 1152, layout.contentBottom - 150, 'none', { stroke: border, ...DASHED }),
      text(640, 82 + layout.contentBottom / 2, '{{CONTENT_AREA}}', { size: layout.sizes.body, fill, anchor: 'middle' }),
    ),
    group(
      'Footer',
      text(64, 684, '{{SOURCE}}', { size: 14, fill }),
      text(1216, 684, '{{PAGE}}', { size: 14, fill, anchor: 'end' }),
    ),
  );
}

function designSpec({ label, summary, colours, anchor, sizes, radius, patterns, titleFamily, contentBottom }) {
  // Keys become the headings, in this order. The positions in these texts repeat numbers used by
  // the page functions above, so a change there must be made here too. Character limits assume a
  // Chinese character as wide as the font size: a cover size of 64 gives floor(720 / 64) = 11, and
  // 96 + 720 = 816 stays left of the motif.
  const sections = {
    'I. Overview': `${summary}.`,
    'II. Canvas': '`ppt169`, viewBox `0 0 1280 720`.',
    'III. Colours': [
      ...Object.entries(colours).map(([role, colour]) => `- ${role}: ${colour}`),
      `\nCover, chapter and closing page: ground ${anchor.ground}, title ${anchor.strong}, other text ${anchor.weak}.`,
    ].join('\n'),
    'IV. Typography': [
      `- font_family: ${SANS}`,
      ...(titleFamily ? [`- title_family: ${titleFamily}`] : []),
      ...Object.entries({ ...sizes, subtitle: 24, label: 18, annotation: 14 }).map(
        ([role, size]) => `- ${role}: ${size}`,
      ),
    ].join('\n'),
    'V. Page Structure': `Title at y 82, its note at y 118, content from x 64 to 1216 and y 150 to ${contentBottom}, footer at y 684.`,
    'VI. Page Types': '`01_cover.svg`, `02_toc.svg`, `03_chapter.svg`, `04_content.svg`, `05_ending.svg`.',
    'VII. Layout Patterns': patterns,
    'VIII. Spacing': `Margins 64 (96 on cover, chapter and closing page), gaps 24, corner radius ${radius}.`,
    'IX. Technical Constraints':
      'Pages follow `references/shared-standards.md`. Text never runs into the motif, which begins at x 840.',
    'X. Placeholders':
      `Replace or remove every \`{{NAME}}\`. A cover or closing title holds ${Math.floor(720 / sizes.cover)} Chinese characters a line ` +
      `(for two lines, move the rule and the first line up by 80), the line beneath it 30, a page title ${Math.floor(1080 / sizes.title)}, ` +
      'an item of the contents 22. Remove the dashed outline of the content area.',
  };
  // Each section ends in a line break and the join adds another, which leaves a blank line before
  // the next heading.
  const body = Object.entries(sections).map(([heading, content]) => `## ${heading}\n\n${content}\n`);
  return [`# ${label}\n`, ...body].join('\n');
}

/** The files of a layout's folder, by their names. */
export function drawLayout(layout) {
  // The SVG names are listed again under "Page Types" in the design spec, so rename them in both
  // places. Only the chapter passes a `number`, which switches `anchorPage` to its chapter form.
  return {
    'design_spec.md': designSpec(layout),
    '01_cover.svg': anchorPage(layout, { title: '{{TITLE}}', below: '{{SUBTITLE}}', foot: ['{{AUTHOR}}', '{{DATE}}'] }),
    '02_toc.svg': contentsPage(layout),
    '03_chapter.svg': anchorPage(layout, { number: '{{NO}}', title: '{{CHAPTER_TITLE}}', below: '{{CHAPTER_NOTE}}' }),
    '04_content.svg': contentPage(layout),
    '05_ending.svg': anchorPage(layout, { title: '{{CLOSING}}', below: '{{NEXT_STEP}}', foot: ['{{CONTACT}}'] }),
  };
}
