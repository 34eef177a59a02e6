/*
 * Tests the making of presentations by running the tool on small projects and opening the
 * resulting archive. The first test reads the parts back and compares their names, order and
 * content; the others cover input that must be refused, a write that breaks off, and the judgement
 * of unzip and xmllint. Most expectations are literal, so the numbers of slides, notes and parts
 * depend on the files written at the start of a test.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { needProgram, readZip, runProgram, useSkill } from '../testing';

const { run, skillFolder, workFolder, writeFiles } = useSkill();

/** A page whose whole area is one colour, so that a picture of its slide shows whether it fills it. */
function drawPage(width: number, height: number, colour: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}"><rect width="100%" height="100%" fill="${colour}"/></svg>`;
}

async function readParts(path: string) {
  const entries = await readZip(readFileSync(join(workFolder, path)));
  // The map keeps the order of the entries in the archive, which the comparison of part names
  // relies on.
  return new Map(entries.map(({ name, data }) => [name, data.toString()]));
}

test('pages become slides in name order, with the notes that belong to them', async () => {
  // By name the order is 1, 10, 2, 3_total, so 10.svg becomes the second slide and 3_total the
  // fourth.
  const pages = ['1', '2', '10', '3_total'].map((stem) => [`deck/svg_final/${stem}.svg`, `<svg>${stem}</svg>`]);
  // The notes cover the ways of matching: 10.md by name, slide_4.md by the place of 3_total, and
  // total.md for no page, although a page name ends in "total". The note in 2.md is found but has
  // no text left once its "#" is gone.
  writeFiles({
    ...Object.fromEntries(pages),
    'deck/notes/10.md': 'Ten\n<&> \u000b',
    'deck/notes/2.md': '#',
    'deck/notes/slide_4.md': 'By place',
    'deck/notes/total.md': 'Everything',
    'deck/spec_lock.md': '- viewBox: 0 0 1024 768\n- format: ppt43\n- project_name: \n- other: x',
  });
  // Options may stand on both sides of the project. "-t fade" has no effect but must still use up
  // its value.
  const { stdout, status } = await run('svg_to_pptx', ['-s', 'final', 'deck', '-o', 'new/deck.pptx', '-t', 'fade']);
  expect(status).toBe(0);
  // Three notes are found, yet the last line counts two, since the one for page 2 is empty and
  // gets no notes part.
  expect(stdout).toContain('  Speaker notes: 3 page(s)\n');
  expect(stdout).toContain('  [2/4] 10.svg (SVG) +notes\n');
  expect(stdout).toContain('[Done] Saved: new/deck.pptx\n  Slides: 4, Notes: 2\n');

  const parts = await readParts('new/deck.pptx');
  // Keeps the numbered parts that belong to single pages and drops masters, layouts and themes.
  const ofPages = [...parts.keys()].filter((name) => /\d+\.(svg|xml)$/.test(name) && !/Master|Layout|theme/.test(name));
  expect(ofPages).toEqual([
    'ppt/media/image1.svg',
    'ppt/slides/slide1.xml',
    'ppt/media/image2.svg',
    'ppt/notesSlides/notesSlide2.xml',
    'ppt/slides/slide2.xml',
    'ppt/media/image3.svg',
    'ppt/slides/slide3.xml',
    'ppt/media/image4.svg',
    'ppt/notesSlides/notesSlide4.xml',
    'ppt/slides/slide4.xml',
  ]);
  expect([...parts.keys()].pop()).toBe('[Content_Types].xml');
  expect(parts.get('ppt/media/image2.svg')).toBe('<svg>10</svg>');
  expect(parts.get('ppt/notesSlides/notesSlide2.xml')).toContain('<a:t>&lt;&amp;&gt;</a:t>');
  expect(parts.get('ppt/notesSlides/notesSlide4.xml')).toContain('<a:t>By place</a:t>');
  // The picture and its SVG extension refer to the same relation, so the slide holds no separate
  // bitmap.
  expect(parts.get('ppt/slides/slide1.xml')).toMatch(/<a:blip r:embed="rId2">.*<asvg:svgBlip [^>]*r:embed="rId2"\/>/);
  // The canvas comes from the project's ppt43 format: 1024 x 9525 = 9753600 and 768 x 9525 =
  // 7315200.
  expect(parts.get('ppt/presentation.xml')).toContain('<p:sldSz cx="9753600" cy="7315200"/>');
  expect(parts.get('ppt/_rels/presentation.xml.rels')).toMatch(
    /Id="rId6" [^>]*theme1\.xml"\/><Relationship Id="rId7" [^>]*notesMaster1\.xml"/,
  );

  const silent = await run('svg_to_pptx', ['deck', '--no-notes', '-q', '-s', 'final']);
  expect(silent).toEqual({ status: 0, stdout: '', stderr: '' });
  const [file = ''] = readdirSync(join(workFolder, 'deck/exports'));
  // With the project name left empty, the file is named after the folder, followed by eight and
  // six digits for date and time.
  expect(file).toMatch(/^deck_\d{8}_\d{6}\.pptx$/);
  expect([...(await readParts(`deck/exports/${file}`)).keys()].join()).not.toContain('notes');
});

test.each([
  { why: 'no page', file: 'notes/total.md', content: 'A', error: 'No SVG files found' },
  {
    why: 'a page whose slide would be blank',
    file: 'svg_output/1.svg',
    content: '<svg>\n<text>R&D</text></svg>',
    error: '1.svg is not well-formed XML: line 2: a bare "&" must be written "&amp;"',
  },
])('with $why nothing is made', async ({ file, content, error }) => {
  writeFiles({ [`bare/${file}`]: content });
  const { status, stdout } = await run('svg_to_pptx', ['bare', '-s', 'final']);
  // Neither project has svg_final, so the warning comes first in both rows. The exports folder
  // must not appear, which means that the pages are checked before anything is created.
  expect(stdout).toBe(`  Warning: svg_final not found, trying svg_output\nError: ${error}\n`);
  expect(status).toBe(1);
  expect(existsSync(join(workFolder, 'bare/exports'))).toBe(false);
});

test('a failed write keeps the former file and leaves nothing behind', async () => {
  writeFiles({ 'full/svg_output/01.svg': drawPage(1280, 720, 'red'), 'full/exports/deck.pptx': 'former' });
  const tool = join(skillFolder, 'scripts/svg_to_pptx.cjs');
  // no file may grow beyond one block of 512 bytes, as on a full disk
  const script = `trap '' XFSZ; ulimit -f 1; exec "$0" "$1" full -o full/exports/deck.pptx`;
  // The words after the script become $0 and $1, here the Node program and the tool. Ignoring XFSZ
  // carries over through exec, so an oversized write returns EFBIG instead of killing the process.
  const { status, stderr } = await runProgram('sh', ['-c', script, process.execPath, tool], { cwd: workFolder });
  expect(stderr).toMatch(/^EFBIG: [^\n]+\n$/);
  expect(status).toBe(1);
  // The exact listing shows that no partial or temporary file stays beside the former one.
  expect(readdirSync(join(workFolder, 'full/exports'))).toEqual(['deck.pptx']);
  expect(readFileSync(join(workFolder, 'full/exports/deck.pptx'), 'utf8')).toBe('former');
});

test('standard programs accept the file', async (context) => {
  needProgram(context, 'unzip', 'unzip');
  needProgram(context, 'xmllint', 'libxml2-utils');
  writeFiles({
    'plain/svg_output/01_封面.svg': drawPage(1280, 720, 'red'),
    'plain/notes/01_封面.md': '大家好 \u0001\u000b&',
  });
  await run('svg_to_pptx', ['plain', '-o', 'plain.pptx']);
  const options = { cwd: workFolder, encoding: 'utf8' } as const;
  expect(execFileSync('unzip', ['-t', 'plain.pptx'], options)).toContain('No errors detected');
  execFileSync('unzip', ['-q', 'plain.pptx', '-d', 'parts'], options);
  const parts = readdirSync(join(workFolder, 'parts'), { recursive: true, encoding: 'utf8' });
  const xmlParts = parts.filter((name) => /\.(xml|rels)$/.test(name));
  expect(xmlParts).toHaveLength(15);
  // execFileSync throws when the program exits with another status than 0, so a malformed part
  // fails the test without an expect.
  execFileSync('xmllint', ['--noout', ...xmlParts], { cwd: join(workFolder, 'parts') });
});
