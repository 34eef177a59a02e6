/*
 * Tests the checker of SVG pages from outside, by its printed report and exit status. A helper
 * wraps some content in an svg root, writes it next to a few image files, runs the tool and keeps
 * the lines with findings. An obedient page must give none, tables of small pages must give
 * exactly the listed errors or warnings, and runs over folders are compared with the literal text
 * of the summary. A changed message in the tool therefore has to be changed here too.
 */
import { describe, expect, test } from 'vitest';
import { useSkill } from '../testing';

const { run, writeFiles } = useSkill();

/**
 * The second argument replaces the size attributes as a whole, so an empty string makes a page
 * without a viewBox.
 */
const page = (content: string, root = 'width="1280" height="720" viewBox="0 0 1280 720"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" ${root}>${content}</svg>`;

/** Checks one page and answers the exit status and the lines of its report. */
async function check(svg: string, ...args: string[]) {
  // The neighbouring files are targets for image links. The latin1 encoding keeps \x89 as one
  // byte, where UTF-8 would write two and spoil the PNG signature. The SVG and BMP files must
  // exist, or their cases would report a missing file instead of a kind that can't be embedded.
  writeFiles({ 'page.svg': svg, 'R&D.png': Buffer.from('\x89PNG', 'latin1'), 'logo.svg': '<svg/>', 'scan.bmp': 'BM' });
  const { status, stdout } = await run('svg_quality_checker', ['page.svg', ...args]);
  // Cuts the report from the page's own line up to the rule above the summary, so that the
  // summary's "[ERROR] With errors" line can't be taken for a finding.
  const report = stdout.slice(stdout.indexOf('page.svg - '), stdout.indexOf('\n===='));
  // Findings are indented by three spaces, and so is the line that repeats the viewBox, which the
  // lookahead leaves out. "   [ERROR] Missing viewBox attribute" stays, because the lookahead
  // tests just the text right after the indent.
  return { status, found: report.split('\n').filter((line) => /^ {3}(?!viewBox:)/.test(line)) };
}

const clip = '<clipPath><circle r="9"/></clipPath>';

test('lets a page pass that obeys the rules', async () => {
  // The fragments come close to a rule without breaking it. A bare "&" is legal in a comment and
  // in CDATA, "hsl()" is harmless as text, and a use element passes without a symbol. Texts of 99
  // letters, or of 80 with another 80 in a tspan, give no warning. In the centred text the later
  // tspans carry a dy, so they start lines of their own instead of continuing one.
  const obedient = page(`${clip}<image clip-path="url(#a)" href="R&amp;D.png" width="9" height="9"/>
    <!-- R&D --><text>Q&amp;A &#8212; <![CDATA[R&D]]></text><image href="data:image/png;base64,AA=="/><g fill-opacity=".5" style="opacity:.5"><use data-icon="chunk/home"/></g>
    <text font-family="Inter, 'Microsoft YaHei', sans-serif">${'a'.repeat(99)}</text><text>${'a'.repeat(80)}<tspan>${'a'.repeat(80)}</tspan></text>
    <text>Up <tspan>31%</tspan></text><text text-anchor="middle"><tspan fill="red">A</tspan> <tspan x="9" dy="20">B</tspan><tspan dy="1.5em">C</tspan></text>
    <text style='fill:#333;font-family:"Inter", Arial' stroke-width="2" font-family="sans-serif">color: hsl()</text>
    <g fill="url(#a)" stroke="rgb(9, 10%, 0)"><path fill="#0076A8" stroke="none"/><path fill="White"/></g>`);
  expect(await check(obedient, '--format', 'ppt169')).toEqual({ status: 0, found: [] });
});

test.each([
  { svg: `${clip}<rect clip-path="url(#a)"/>`, error: 'clip-path is only allowed on <image> elements' },
  { svg: '<!-- <MASK> -->', error: 'Detected forbidden <mask> element (PPT does not support SVG masks)' },
  { svg: '<style>a{}</style>', error: 'Detected forbidden <style> element (use inline attributes instead)' },
  { svg: '<g class = "a"/>', error: 'Detected forbidden class attribute (use inline styles instead)' },
  { svg: '<style/><g id="a"/>', error: 'Detected id attribute used with <style>' },
  { svg: '<?xml-stylesheet href="a"?>', error: 'Detected forbidden xml-stylesheet' },
  { svg: `<link rel='stylesheet'/>`, error: 'Detected forbidden <link rel="stylesheet">' },
  { svg: '@import url(a)', error: 'Detected forbidden @import' },
  {
    svg: '<foreignObject/>',
    error: 'Detected forbidden <foreignObject> element (use <tspan> for manual line breaks)',
  },
  { svg: '<symbol/><use/>', error: 'Detected forbidden <symbol> + <use> complex usage' },
  { svg: '<path marker-end="url(#a)"/>', error: 'Detected marker reference without <marker> definition' },
  { svg: '<textPath/>', error: 'Detected forbidden <textPath> element' },
  { svg: '@font-face', error: 'Detected forbidden @font-face' },
  { svg: '<animateMotion/>', error: 'Detected forbidden SMIL animation element' },
  { svg: '<set/>', error: 'Detected forbidden SMIL <set> element' },
  { svg: '<script/>', error: 'Detected forbidden <script> element' },
  { svg: '<g onclick="a"/>', error: 'Detected forbidden event attributes (e.g., onclick)' },
  { svg: '<iframe/>', error: 'Detected <iframe> element' },
  {
    svg: '<g fill="RGBA (0,0,0,1)"/>',
    error: 'Detected forbidden rgba() color (use fill-opacity/stroke-opacity instead)',
  },
  ...['fill="#FFFFFF1A"', 'stroke=" transparent"', 'style="fill:hsl(0, 50%, 50%)"', 'fill="rgb(0, 0, 0, .5)"'].map(
    (colour) => ({
      svg: `<g ${colour}/>`,
      error: 'Detected forbidden color (use #RRGGBB, with fill-opacity/stroke-opacity or none for transparency)',
    }),
  ),
  { svg: '<g fill="red" opacity=".5"/>', error: 'Detected forbidden <g opacity>' },
  ...[
    '<text text-anchor="middle">Up <tspan>31%</tspan></text>',
    '<g style="text-anchor:end"><text><tspan x="9" dy="0">A</tspan><tspan x="9" dy="20">B<tspan dy="-5">2</tspan></tspan></text></g>',
  ].map((svg) => ({
    svg,
    error:
      'Detected <tspan> within a centred or right-aligned line (parts may overlap: left-align the line, or leave the tspan out)',
  })),
  { svg: '<image opacity=".5"/>', error: 'Detected forbidden <image opacity>' },
  {
    svg: '<image href="../images/a.png"/><image xlink:href="../images/a.png"/>',
    error: 'Image file not found: ../images/a.png',
  },
  ...['logo.svg', 'scan.bmp'].map((name) => ({
    svg: `<image href="${name}"/>`,
    error: `Image can't be embedded: ${name} (copy an SVG's shapes into the page, or take a PNG or JPEG)`,
  })),
  {
    svg: '\n<text>Q &\nA</text>\n<text>&lt;</text>',
    error: 'Not well-formed XML: line 2: a bare "&" must be written "&amp;"',
  },
  { svg: '\n<g><text>A</g>', error: 'Not well-formed XML: line 2: unexpected close tag.' },
])('blocks a page: $error', async ({ svg, error }) => {
  const { status, found } = await check(page(svg));
  expect(status).toBe(1);
  // Compares the whole line and wants it once, so a message that is printed twice fails as well.
  expect(found.filter((line) => line === `   [ERROR] ${error}`)).toHaveLength(1);
  // A page with a style element may break a second rule: "<style/><g id="a"/>" is reported for the
  // element and for the id. In the other rows the expected error must be the sole finding, which
  // shows that no other rule fires by mistake.
  const isAlone = !/<style/.test(svg);
  if (isAlone) expect(found).toHaveLength(1);
});

// A row lists the complete findings in order. A viewBox in single quotes counts as missing, an
// unknown format name sets no expectation, and a font name is reported with its &quot; still
// escaped. In the row with four warnings two are printed and the rest is a number: 4 - 2 = 2.
test.each([
  {
    why: 'another canvas',
    args: ['--format', 'ppt43'],
    found: [`   [ERROR] viewBox mismatch: expected '0 0 1024 768', got '0 0 1280 720'`],
  },
  { why: 'an unknown canvas, which asks for nothing', args: ['--format', 'slides'], found: [] },
  { why: 'no viewBox', root: `viewBox='0 0 1280 720'`, found: ['   [ERROR] Missing viewBox attribute'] },
  {
    why: 'an odd viewBox and another height',
    root: 'width="1280" height="800" viewBox="0 0 1280.5 720"',
    found: [
      '   [WARN] Unusual viewBox format: 0 0 1280.5 720',
      '   [WARN] width/height (1280x800) does not match viewBox (1280.5x720)',
    ],
  },
  {
    why: 'four warnings',
    root: 'width="1280" height="800" viewBox="0 0 1280.5 720"',
    svg: `<text font-family="'Inter', sans-serif">${'a'.repeat(100)}</text><text font-family="Roboto">A</text>`,
    found: [
      '   [WARN] Unusual viewBox format: 0 0 1280.5 720',
      `   [WARN] Font stack does not end on a PPT-safe family: 'Inter', sans-serif`,
      '   ... and 2 more warning(s)',
    ],
  },
  {
    why: 'an unsafe font in a style',
    svg: '<text style="font-family:&quot;Source Han&quot;;fill:red">A</text>',
    found: ['   [WARN] Font stack does not end on a PPT-safe family: &quot;Source Han&quot;'],
  },
])('reports $why', async ({ svg = '', root, args = [], found }) => {
  // A row without a root passes undefined, which brings in the default 1280 x 720 attributes.
  const outcome = await check(page(svg, root), ...args);
  // Warnings alone leave the exit status at 0; a single error makes it 1.
  expect(outcome).toEqual({ status: found.some((line) => line.includes('[ERROR]')) ? 1 : 0, found });
});

describe('a run', () => {
  test('checks the pages of a project in their order and sums up', async () => {
    const good = Object.fromEntries(
      Array.from({ length: 7 }, (_, index) => [`deck/svg_output/B${index}.svg`, page('')]),
    );
    // The empty deck/own.svg lies beside svg_output and must not be read: the total stays at 8,
    // from seven good pages and a.svg. The empty root of a.svg adds the viewBox error to its three
    // forbidden elements.
    writeFiles({ ...good, 'deck/svg_output/a.svg': page('<mask/><foreignObject/><script/>', ''), 'deck/own.svg': '' });
    const { status, stdout } = await run('svg_quality_checker', ['deck']);
    expect(status).toBe(1);
    // The first page is B0 although a.svg exists, since capitals sort before small letters.
    expect(
      stdout.startsWith('\n[SCAN] Checking 8 SVG file(s)...\n\n[OK] B0.svg - Passed\n   viewBox: 0 0 1280 720\n\n'),
    ).toBe(true);
    // The shares are rounded one by one, so 7 of 8 (87.5%) becomes 88%, 1 of 8 (12.5%) becomes
    // 13%, and the sum is 101%. The mask and script errors fall under "Other", which leads with 2;
    // the two categories with 1 keep the order in which they first occurred.
    expect(stdout.slice(stdout.indexOf('[ERROR] a.svg'))).toBe(`[ERROR] a.svg - Failed
   [ERROR] Missing viewBox attribute
   [ERROR] Detected forbidden <mask> element (PPT does not support SVG masks)
   [ERROR] Detected forbidden <foreignObject> element (use <tspan> for manual line breaks)
   [ERROR] Detected forbidden <script> element

${'='.repeat(80)}
[SUMMARY] Check Summary
${'='.repeat(80)}

Total files: 8
  [OK] Fully passed: 7 (88%)
  [WARN] With warnings: 0 (0%)
  [ERROR] With errors: 1 (13%)

Issue categories:
  Other: 2
  viewBox issues: 1
  foreignObject: 1

[TIP] Common fixes:
  1. viewBox issues: Ensure consistency with canvas format
  2. foreignObject: Use <text> + <tspan> for manual line breaks
  3. Font issues: end every font-family stack with a PPT-safe family
`);
  });

  test.each([
    { args: [], line: 'Usage: node svg_quality_checker.cjs <svg_file|directory> [--format ppt169]', status: 0 },
    { args: ['none'], line: '[ERROR] Directory does not exist: none', status: 1 },
    { args: ['bare'], line: '[WARN] No SVG files found', status: 0 },
    { args: ['odd'], line: '', status: 1 },
  ])('without pages to read: $args', async ({ args, line, status }) => {
    // In "odd" a folder bears the name of a page. It is listed like one, reading it fails, and
    // that must end as an error in the report, with nothing on stderr.
    writeFiles({ 'bare/notes.txt': '', 'odd/folder.svg/notes.txt': '' });
    const outcome = await run('svg_quality_checker', args);
    expect(outcome).toMatchObject({ status, stderr: '' });
    // Just the first line is compared, because a summary follows in the runs that have a target.
    // For "odd" it is empty, as the scan message starts with a line break.
    expect(outcome.stdout.split('\n')[0]).toBe(line);
  });
});
