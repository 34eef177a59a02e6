/*
 * Runs the built finishing tool on small projects and checks the pages that it writes to
 * `svg_final`. One group renders a page in Chromium before and after and compares the pixels;
 * others compare the written markup exactly, cover the icons or check the messages and the exit
 * status. Tools and icons are built once into a temporary skill folder, and the tests share one
 * work folder below which each project has its name. `page` and `finish` belong together: the one
 * wraps elements in a page, the other cuts that wrapping off the result.
 */
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type Browser, chromium } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { buildIcons } from '../../build.mjs';
import { findProgram, useSkill } from '../testing';

const { run, skillFolder, workFolder, writeFiles } = useSkill();
const icons = join(skillFolder, 'templates/icons');
// The tool needs these icons to embed them, and the icon tests read the shapes that they expect
// from the same folder.
beforeAll(() => buildIcons(skillFolder));

/**
 * The values that Exif knows for the orientation of a picture: four turns, each plain or mirrored,
 * with 1 for upright.
 */
const ORIENTATIONS = [1, 2, 3, 4, 5, 6, 7, 8];

const page = (...elements: string[]) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720" viewBox="0 0 1280 720">\n${elements.join('\n')}\n</svg>\n`;

/** Finishes one page of a fresh project and answers its elements. */
async function finish(...elements: string[]): Promise<string> {
  // Removes the project of the call before, so that neither its pages nor its results can be
  // mistaken for new ones.
  rmSync(join(workFolder, 'deck'), { recursive: true, force: true });
  writeFiles({ 'deck/svg_output/01.svg': page(...elements), 'deck/images/square.png': await picture(64, 64) });
  // With `-q` nothing at all may be printed, so a warning would fail the test here as well.
  expect(await run('finalize_svg', ['deck', '-q'])).toEqual({ status: 0, stdout: '', stderr: '' });
  const finished = readFileSync(join(workFolder, 'deck/svg_final/01.svg'), 'utf8');
  // Drops the start tag in front and two pieces behind: the end tag and the empty text after the
  // last line break.
  return finished.split('\n').slice(1, -2).join('\n');
}

/** A photo with a mark in one corner. Like most phones, it tells how it was held high byte first, behind other data. */
async function photo(orientation: number): Promise<Buffer> {
  // The white triangle has the corners 0,0, 90,0 and 90,60. No turn or mirroring maps this picture
  // onto itself, so each wrong orientation shows.
  const drawing =
    '<svg width="300" height="200"><rect width="300" height="200"/><path d="M0 0H90V60Z" fill="#fff"/></svg>';
  const jpeg = await sharp(Buffer.from(drawing)).jpeg().toBuffer();
  // A JPEG segment starts with its marker and a length of two bytes that counts itself too. The
  // high byte is fixed at 0, so the data may have at most 253 bytes.
  const segment = (data: Buffer) => Buffer.concat([Buffer.from([0xff, 0xe1, 0, data.length + 2]), data]);
  // The orientation fills a single hex digit, which is enough for 1 to 8; a second digit would
  // shift everything behind it.
  const held = Buffer.from(`4578696600004d4d002a0000000800010112000300000001000${orientation}000000000000`, 'hex');
  // The first two bytes mark the start of a JPEG and must stay in front. Both added segments have
  // the same marker, so a reader that stops at the first one misses the orientation.
  return Buffer.concat([jpeg.subarray(0, 2), segment(Buffer.from('other data')), segment(held), jpeg.subarray(2)]);
}

/**
 * The circle has a third of the height as its radius, so a picture that is moved, stretched or
 * cropped differently also looks different.
 */
function picture(width: number, height: number, format: 'png' | 'jpeg' | 'gif' = 'png'): Promise<Buffer> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <rect width="100%" height="100%" fill="#08a"/><circle cx="50%" cy="50%" r="${height / 3}" fill="#fd0"/></svg>`;
  return sharp(Buffer.from(drawing)).toFormat(format).toBuffer();
}

describe('finished pages look as drawn', () => {
  let browser: Browser;
  beforeAll(async () => {
    // Without an installed browser of these names this is undefined, and Playwright looks for its
    // own.
    const executablePath = findProgram('chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable');
    // A timeout of 0 switches off Playwright's limit for the start.
    browser = await chromium.launch({ executablePath, args: ['--no-sandbox'], timeout: 0 });
  });
  // If the launch failed, `browser` was never set, and closing it would only add a second error.
  afterAll(() => browser?.close());

  // Opens the page by its file URL, so that links such as "../images/wide.jpg" resolve inside the
  // project. The result has three bytes for each pixel, row after row, which `changedRows` relies
  // on.
  async function render(path: string): Promise<Buffer> {
    const view = await browser.newPage({ viewport: { width: 1280, height: 720 } });
    view.setDefaultTimeout(0); // the test has its own
    await view.goto(pathToFileURL(join(workFolder, path)).href);
    const screenshot = await view.screenshot();
    await view.close();
    return sharp(screenshot).removeAlpha().raw().toBuffer();
  }

  /** The rows in which something else than the smoothing of edges differs. */
  function changedRows(before: Buffer, after: Buffer): number[] {
    const rows = new Set<number>();
    for (let index = 0; index < before.length; index += 1) {
      // A channel may differ by up to 48 of 255. The index leads to the row by way of three
      // channels and 1280 pixels: byte 7680 is pixel 2560 and so lies in row 2.
      if (Math.abs((before[index] as number) - (after[index] as number)) > 48) rows.add(Math.floor(index / 3 / 1280));
    }
    return [...rows];
  }

  // Each case fills one page with many variants, because a run of the tool and two renderings are
  // slow. A failure lists the changed rows, and their heights on the page point to the element.
  test.each([
    {
      what: 'centred, right-aligned and nested lines',
      elements: [
        `<text x="400" y="80" font-size="40" text-anchor="middle" style='font-family:"DejaVu Sans", Arial'>
          <tspan x="400" dy="0">A centred title</tspan>
          <tspan x="400" dy="48" font-size="20" fill="#c00">in three sizes</tspan>
          <tspan x="400" dy="1.4em" font-size="16px">of its own</tspan>
        </text>`,
        `<g text-anchor="end" font-size="22"><text x="1200" y="80">
          <tspan x="1200">Right one</tspan>
          <tspan x="1200" dy="30">Right two</tspan></text></g>`,
        `<text x="100" y="280" font-size="30">E = mc<tspan dy="-10" font-size="18">2</tspan><tspan dy="10"> flat</tspan><tspan
          x="100" dy="40">H<tspan dy="8" font-size="18">2</tspan><tspan dy="-8">O nested</tspan></tspan><tspan x="100" dy="40">after</tspan></text>`,
      ],
    },
    {
      what: 'lines of several parts',
      elements: [
        `<text x="100" y="80" font-size="24">Lead <tspan fill="#c00">red</tspan> and tail
          <tspan x="100" dy="34">Next: </tspan><tspan font-weight="bold">bold</tspan>
          <tspan fill="blue">blue</tspan> plain
          <tspan x="100" dy="34" fill="#c00">●</tspan><tspan dx="12">a bullet's text</tspan></text>`,
        `<text x="100" y="240" font-size="24" opacity=".8"><tspan x="100" font-size="0.8em">smaller</tspan><tspan x="100" dy="30" opacity="0.5">fainter</tspan></text>`,
        `<text x="600" y="80" dy=".35em" font-size="24" style="fill:#06a;font-family:&quot;DejaVu Sans&quot;"><tspan x="600">lowered</tspan><tspan x="600" dy="1.2em" fill="#c00">red by attribute</tspan><tspan x="600" dy="1.2em" style="font-weight:bold">bold by style</tspan></text>`,
        `<text x="600" y="240" font-size="18" xml:space="preserve"><tspan x="600" dy="0">if (a) {</tspan><tspan x="600" dy="24">    return 1;</tspan></text>`,
        `<text x="50%" y="400" font-size="24"><tspan x="50%">in the</tspan><tspan x="50%" dy="2ex">middle</tspan></text>`,
        `<text x="900" y="400" font-size="24" transform="rotate(-20 900 400)"><tspan x="900" dy="0">第一行　全角</tspan><tspan x="900" dy="30">第二行</tspan></text>`,
      ],
    },
    {
      what: 'rounded rectangles and centred pictures',
      elements: [
        '<rect x="40" y="40" width="200" height="100" rx="12" fill="#0076A8" stroke="#333" stroke-width="3"/>',
        '<rect x="260" y="40" width="200" height="100" rx="60" ry="20" fill="none" stroke="#c33" stroke-dasharray="6 3"></rect>',
        '<rect x="480" y="40" width="100" height="40" ry="50"/><rect x="600" y="40" width="10%" height="40" rx="5"/>',
        '<image href="../images/wide.jpg" x="40" y="200" width="400" height="400"/>',
        `<image href='../images/tall.PNG' x='500' y='200' width='300' height='300' preserveAspectRatio='xMidYMid meet'></image>`,
        '<image href="../images/R&amp;D 图.gif" x="840" y="200" width="300" height="300"/>',
        '<image href="../images/wide.jpg" x="900" y="520" width="300" height="100" preserveAspectRatio="none"/>',
        '<image href="../images/wide.jfif" width="100%" height="10%"/>',
      ],
    },
    {
      what: 'photos of a camera that was held in any way, whole and cropped',
      elements: ORIENTATIONS.flatMap((orientation) => [
        `<image href="../images/${orientation}.jpg" x="${orientation * 11}%" y="50%" width="10%" height="20%"/>`,
        `<image href="../images/${orientation}.jpg" x="${orientation * 140}" y="40" width="120" height="120"/>`,
        `<clipPath id="c${orientation}"><rect x="${orientation * 140}" y="240" width="120" height="80" rx="20"/></clipPath>
         <image href="../images/${orientation}.jpg" x="${orientation * 140}" y="240" width="120" height="80" preserveAspectRatio="xMidYMid slice" clip-path="url(#c${orientation})" transform="translate(0 9)"><title>A</title></image>`,
      ]),
    },
  ])('$what', async ({ elements }) => {
    // A case that failed leaves its project behind, so the next one clears it first.
    rmSync(join(workFolder, 'looks'), { recursive: true, force: true });
    // In the page the GIF's name is written with "&amp;" while the file has a plain "&", so the
    // tool has to decode the link before it looks for the picture.
    writeFiles({
      'looks/svg_output/01.svg': page('<rect width="1280" height="720" fill="#fff"/>', ...elements),
      'looks/images/wide.jpg': await picture(1600, 900, 'jpeg'),
      'looks/images/wide.jfif': await picture(1600, 900, 'jpeg'),
      'looks/images/tall.PNG': await picture(333, 777),
      'looks/images/R&D 图.gif': await picture(320, 200, 'gif'),
    });
    // The photos are made for each case, though only the last one shows them.
    for (const orientation of ORIENTATIONS) {
      writeFiles({ [`looks/images/${orientation}.jpg`]: await photo(orientation) });
    }
    // The drawn page is rendered with the project still in place; here the browser itself reads
    // the pictures and heeds their orientation.
    const before = await render('looks/svg_output/01.svg');
    expect((await run('finalize_svg', ['looks'])).stdout).toContain('[OK] Done!');
    const finished = readFileSync(join(workFolder, 'looks/svg_final/01.svg'), 'utf8');
    expect(finished).not.toBe(page(...elements));
    // A missing orientation counts as upright. Together with the comparison of pixels below, this
    // means that the embedded pixels themselves must have been turned.
    for (const [, data = ''] of finished.matchAll(/data:image\/jpeg;base64,([^"]+)/g)) {
      // most programs that show slides heed no orientation
      expect((await sharp(Buffer.from(data, 'base64')).metadata()).orientation ?? 1).toBe(1);
    }
    // the finished page stands alone
    renameSync(join(workFolder, 'looks/svg_final/01.svg'), join(workFolder, 'alone.svg'));
    // With the project gone, a link that was left in the page would show no picture and turn up
    // among the changed rows.
    rmSync(join(workFolder, 'looks'), { recursive: true });
    expect(changedRows(before, await render('alone.svg'))).toEqual([]);
  });
});

// The lines' places are sums of steps: 200 and a `dy` of 30 give 230. Rounding to six decimals
// comes after the sum: 33.3333333 + 20 + 20.0000004 is 73.3333337 and becomes 73.333334, whereas
// adding to the rounded 33.333333 would end in 73.333333. The empty line between them writes no
// element but still counts as a step. In the rounded rectangle, 60 + 7.5 and 360 - 7.5 are where
// the upper edge starts and ends.
test.each([
  {
    why: 'one text element for each line',
    drawn:
      '<text x="100" y="200" font-size="24" fill="#333"><tspan x="100" dy="0">One</tspan><tspan x="100" dy="30">Two</tspan></text>',
    finished:
      '<text x="100" y="200" font-size="24" fill="#333">One</text>\n<text x="100" y="230" font-size="24" fill="#333">Two</text>',
  },
  {
    why: "a tspan's own paint and style in place of its text's",
    drawn:
      '<text x="1" y="2" font-style="italic" fill="#333" style="font-weight:bold;fill:#333"><tspan x="1" style="fill:#c00" fill-opacity=\'.5\' class="a">A</tspan></text>',
    finished:
      '<text x="1" y="2" font-style="italic" fill="#333" style="font-weight:bold;fill:#c00" fill-opacity=\'.5\'>A</text>',
  },
  {
    why: 'a place with six decimals, a step down without an x and an empty line',
    drawn: '<text x="5"><tspan y="33.3333333">A</tspan><tspan dy="20"> </tspan><tspan dy="20.0000004">B</tspan></text>',
    finished: '<text x="5" y="33.333333">A</text>\n<text x="5" y="73.333334">B</text>',
  },
  {
    why: 'blanks beside a tspan so that no program drops them',
    drawn: `<text x="5" y="6"> grew  <tspan>31 percent</tspan> in
      <tspan fill="red"> May </tspan></text><text y="6"><tspan x="5">A <tspan>b</tspan>,</tspan> <tspan>c</tspan>
      <tspan x="5" dy="20">D</tspan></text><text xml:space="preserve">A <tspan>B</tspan></text>`,
    finished: `<text x="5" y="6"> grew&#160;<tspan>31 percent</tspan>&#160;in&#160;<tspan fill="red">May </tspan></text><text x="5" y="6"><tspan>A&#160;<tspan>b</tspan>,</tspan>&#160;<tspan>c</tspan></text>
<text x="5" y="26">D</text><text xml:space="preserve">A <tspan>B</tspan></text>`,
  },
  {
    why: 'signs in a CDATA section as text',
    drawn: '<text x="5" y="6"><![CDATA[a < b & <c> d]]> <tspan>e</tspan></text>',
    finished: '<text x="5" y="6">a &lt; b &amp; &lt;c&gt; d&#160;<tspan>e</tspan></text>',
  },
  {
    why: 'texts without lines, and lines whose places are not in pixels, as they were',
    drawn: '<text x="5" y="6"><tspan dy="0">A</tspan></text><text y="6"><tspan x="5" dy="1em">A</tspan></text>',
  },
  {
    why: 'a rounded rectangle as a path of the same outline',
    drawn: '<rect x="60" y="100" width="300" height="200" rx="7.5" stroke-width="2"/>',
    finished:
      '<path d="M67.50,100 H352.50 A7.50,7.50 0 0 1 360,107.50 V292.50 A7.50,7.50 0 0 1 352.50,300 H67.50 A7.50,7.50 0 0 1 60,292.50 V107.50 A7.50,7.50 0 0 1 67.50,100 Z" stroke-width="2"/>',
  },
  {
    why: 'pictures that can not be measured as they were',
    drawn:
      '<image xmlns:xlink="http://www.w3.org/1999/xlink" xlink:href="data:," width="1280" height="720"/><image href="no.png" width="9" height="9"/>',
  },
  {
    why: 'placeholders that can not become a drawing as they were',
    drawn: `<use data-icon="chunk/nothing"/><use data-icon="../../scripts/x"/><use data-icon="chunk/home" x="5%"/>
<use data-icon="chunk/home"></use><use data-icon='..\\icons\\home'/><!-- <use data-icon="chunk/home"/> -->`,
  },
])('writes $why', async ({ drawn, finished = drawn }) => {
  // A case without `finished` expects its elements back unchanged, character for character.
  expect(await finish(drawn)).toBe(finished);
});

// The square of 64 pixels needs a factor of 20 to cover 1280x720, so its box becomes 1280x1280 and
// starts at (720 - 1280) / 2 = -280. To fit inside, the factor is 11.25, which gives 720x720.
test('fits boxes around their pictures and grows them where a picture covers its box', async () => {
  const box = 'width="1280" height="720" href="../images/square.png"';
  const finished = await finish(
    `<image ${box} preserveAspectRatio="xMidYMid slice" />`,
    `<image x="0" y="0" ${box} preserveAspectRatio="xMinYMin meet"/>`,
  );
  // The embedded data is replaced by a word, so that the comparison covers the attributes and not
  // the encoder's bytes.
  const [slice, meet] = finished.replace(/data:image\/png;base64,[\w+/=]+/g, 'DATA').split('\n');
  expect(slice).toBe('<image width="1280.0" height="1280.0" x="0.0" y="-280.0" xlink:href="DATA" />');
  expect(meet).toBe('<image x="280.0" y="0.0" width="720.0" height="720.0" xlink:href="DATA"/>');
});

describe('icons', () => {
  test('come in three libraries with their licences', () => {
    // Counts SVG files only, because each library's folder also holds its LICENSE.
    const count = (library: string) => readdirSync(join(icons, library)).filter((name) => name.endsWith('.svg')).length;
    expect(count('chunk')).toBe(640);
    expect(count('tabler-filled')).toBeGreaterThan(1000);
    expect(count('tabler-outline')).toBeGreaterThan(5000);
    // Goes through whatever lies in the icon folder, so a library that is added without a licence
    // fails here too.
    for (const library of readdirSync(icons)) {
      expect(readFileSync(join(icons, library, 'LICENSE'), 'utf8')).toContain('MIT License');
    }
  });

  test('are drawn in the asked place, size and colour', async () => {
    // Takes the paths from the built icon and indents them by four blanks, as the tool writes
    // them, so the test need not repeat the drawings.
    const shapesOf = (name: string) =>
      (readFileSync(join(icons, `${name}.svg`), 'utf8').match(/<path[^>]*>/g) ?? []).map((shape) => `    ${shape}`);
    // Guards the comparison below: if no path were found, the expected lists would be empty and
    // prove nothing.
    expect(shapesOf('chunk/home').join('')).toContain('d=');
    // A chunk icon is 16 units wide, so 48 becomes a scale of 3, and 48 by 24 a scale of 3 and
    // 1.5. The second icon shows the defaults: the chunk library, 0 for a missing `y`, and black.
    // The third has no size and gets no scale, and its `fill` becomes the stroke, since an outline
    // icon is drawn with lines.
    expect(
      await finish(
        '<use data-icon="chunk/home" x="100" y="200" width="48" height="48" fill="#0076A8"/>',
        `<use data-icon='home' x='1.5' width='48px' height='24px'/>`,
        '<use data-icon="tabler-outline/home" fill="#c00"/>',
      ),
    ).toBe(
      [
        '<!-- icon: chunk/home -->',
        '  <g transform="translate(100, 200) scale(3)" fill="#0076A8">',
        ...shapesOf('chunk/home'),
        '  </g>',
        '<!-- icon: home -->',
        '  <g transform="translate(1.5, 0) scale(3, 1.5)" fill="#000000">',
        ...shapesOf('chunk/home'),
        '  </g>',
        '<!-- icon: tabler-outline/home -->',
        '  <g transform="translate(0, 0)" fill="none" stroke="#c00">',
        ...shapesOf('tabler-outline/home'),
        '  </g>',
      ].join('\n'),
    );
  });
});

// Each `asked` closes the quote of `data-icon` itself and goes on with further attributes. A
// stroke width that was asked for stands on the group, and the shape loses its own, which would
// otherwise win. Opacity goes to the shapes instead of the group. A `transform` that was asked for
// comes before the icon's own translation, so the placed icon is turned as a whole.
test.each([
  {
    why: 'a faint outline icon',
    asked: 'tabler-outline/home" fill="#fff" fill-opacity=".2" stroke-width="1"',
    group: 'fill="none" stroke="#fff" stroke-opacity=".2" stroke-width="1"',
    shape: 'stroke-linecap="round" stroke-linejoin="round"/>',
  },
  {
    why: 'an outline icon whose lines are named as such',
    asked: 'tabler-outline/home" fill="#fff" stroke="#c00" opacity=".1"',
    group: 'fill="#fff" stroke="#c00"',
    shape: 'stroke-width="2" stroke-linecap="round" stroke-linejoin="round" opacity=".1"/>',
  },
  {
    why: 'a turned icon with its style',
    asked: 'chunk/home" transform="rotate(9)" style="fill:#c00;opacity:.5"',
    group: 'fill="#c00"',
    transform: 'rotate(9) translate(0, 0)',
    shape: ' opacity=".5"/>',
  },
])('draws $why', async ({ asked, group, transform = 'translate(0, 0)', shape }) => {
  // The first line is the comment with the icon's name, the second opens the group, and the shapes
  // follow.
  const [, start, ...shapes] = (await finish(`<use data-icon="${asked}/>`)).split('\n');
  expect(start).toBe(`  <g transform="${transform}" ${group}>`);
  expect(shapes[0]).toMatch(/^ {4}<path d="[^"]+"/);
  // Cuts everything up to the end of the path data and one blank, so that just the remaining
  // attributes of the first shape are compared.
  expect(shapes[0]?.replace(/^.* d="[^"]+" ?/, '')).toBe(shape.trimStart());
});

describe('the command line', () => {
  // The rounded corners give the tool something to convert, so a finished page differs from this
  // drawn one.
  const drawn = page('<rect width="9" height="9" rx="2"/>');

  test('copies everything, runs the asked steps and leaves the drawn pages alone', async () => {
    // The pages are given out of order, a subfolder holds a file that is no page, and `svg_final`
    // has a page left from an earlier run.
    writeFiles({
      'steps/svg_output/b.svg': drawn,
      'steps/svg_output/a.svg': page(),
      'steps/svg_output/parts/c.txt': 'c',
      'steps/svg_final/old.svg': drawn,
    });
    cpSync(join(workFolder, 'steps/svg_output'), join(workFolder, 'kept'), { recursive: true });
    // The report is expected in full although `-q` is given, so behind `--only` it does not
    // silence the tool.
    const { stdout, status } = await run('finalize_svg', ['steps', '--only', 'embed-icons', 'fix-rounded', '-q']);
    expect(status).toBe(0);
    // The steps keep their numbers out of six even when only two of them run.
    expect(stdout).toBe(`
[DIR] Project: steps
[FILE] 2 SVG file(s)

[1/6] Embedding icons...
      No icons
[6/6] Converting rounded rects to Path...
      1 rounded rectangle(s) converted

[OK] Done!

Next steps:
  node scripts/svg_to_pptx.cjs "steps" -s final
`);
    // The result is a fresh copy: the old page is gone, and the subfolder came along.
    expect(readdirSync(join(workFolder, 'steps/svg_final'))).toEqual(['a.svg', 'b.svg', 'parts']);
    expect(readFileSync(join(workFolder, 'steps/svg_output/b.svg'), 'utf8')).toBe(drawn);
  });

  test('names each picture once that makes the file large', async () => {
    // Two pages show the same picture, yet one warning is expected.
    const drawn = page('<image href="../images/large.png" width="9" height="9"/>');
    // The zero bytes behind the end of the PNG make the file large without changing the picture. A
    // megabyte counts as 2 ** 20 bytes here, so the few bytes of the picture itself vanish in the
    // rounding to 2.5.
    writeFiles({
      'large/svg_output/a.svg': drawn,
      'large/svg_output/b.svg': drawn,
      'large/images/large.png': Buffer.concat([await picture(9, 9), Buffer.alloc(2.5 * 2 ** 20)]),
    });
    const { stdout } = await run('finalize_svg', ['large']);
    expect(stdout.match(/^\[WARN\].*$/gm)).toEqual(['[WARN] Large picture: large.png (2.5 MB)']);
  });

  // In the first case "deck" stands behind `--only` and is not taken as the project, so the usage
  // line is expected.
  test.each([
    { why: 'no folder', args: ['--only', 'embed-icons', 'deck'], line: 'Usage: node finalize_svg.cjs <project_dir' },
    { why: 'a missing folder', args: ['none'], line: '[ERROR] Project directory does not exist: none' },
    {
      why: 'a folder without pages',
      args: ['bare'],
      line: `[ERROR] svg_output directory not found: ${join('bare', 'svg_output')}`,
    },
    { why: 'an empty folder of pages', args: ['empty'], line: '[ERROR] No SVG files in svg_output' },
    { why: 'a broken page', args: ['broken'], line: '[ERROR] 2.svg is not well-formed XML: line 2: a bare "&"' },
  ])('says in one line that there is $why', async ({ args, line }) => {
    // Two projects already have a finished page, to show what a refused run does to it. The broken
    // one has a flawless first page, so the fault is met only at the second.
    writeFiles({
      'bare/README.md': '',
      'empty/svg_output/notes.txt': '',
      'empty/svg_final/a.svg': drawn,
      'broken/svg_output/1.svg': drawn,
      'broken/svg_output/2.svg': page('<text>R&D</text>'),
      'broken/svg_final/a.svg': drawn,
    });
    const { stdout, stderr, status } = await run('finalize_svg', args);
    // One printed line ends with a line break, so splitting it gives two pieces. The message is
    // expected on standard output, with nothing on the error stream.
    expect({ status, stderr, lines: stdout.split('\n').length }).toEqual({ status: 1, stderr: '', lines: 2 });
    // Compares the beginning only, since the usage line and the XML fault go on after the given
    // text.
    expect(stdout.startsWith(line)).toBe(true);
    // Pages must be found and checked before the old results are removed; otherwise a refused run
    // would cost the user the last good ones.
    for (const name of ['empty', 'broken']) {
      expect(existsSync(join(workFolder, name, 'svg_final/a.svg'))).toBe(true);
    }
  });
});
