/*
 * Takes two decks through the command-line tools to PPTX files and then judges them by what other
 * programs make of them. The soffice program turns each deck into a PDF, from which pdftoppm draws
 * the slides, and into a flat XML file, from which the notes pages are read. Corner colours show
 * that a slide fills its page, and the shape lengths show how the notes page is laid out. Each
 * stage reads files that the one before left in the work folder, so their order is fixed.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { needProgram, runProgram, useSkill } from './testing';

const { run, workFolder, writeFiles } = useSkill();

/** The colours at the corners of a binary PPM picture, and its shape. */
function readPicture(path: string) {
  const picture = readFileSync(path);
  // The match takes in the single white space after 255, so its length is also the offset of the
  // first pixel. For "P6\n540 960\n255\n" that is 15, and pixel (1, 0) starts at byte 18.
  const [header = '', width = 0, height = 0] = /^P6\s(\d+)\s(\d+)\s255\s/.exec(picture.toString('latin1', 0, 40)) ?? [];
  const pixel = (x: number, y: number) => {
    const start = header.length + 3 * (y * Number(width) + x);
    return picture.toString('hex', start, start + 3);
  };
  // One pixel short of the last column and row, which a page whose size is no whole number of
  // pixels may cover only in part.
  const [right, bottom] = [Number(width) - 2, Number(height) - 2];
  return {
    ratio: Number(width) / Number(height),
    corners: [pixel(0, 0), pixel(right, 0), pixel(0, bottom), pixel(right, bottom)],
  };
}

/** Where a shape of a notes page lies, in centimetres. */
function placeOf(shape: string, notesPage: string) {
  const tag = new RegExp(`<draw:${shape} [^>]*>`).exec(notesPage)?.[0] ?? '';
  // A missing tag or attribute gives NaN, which fails the comparisons in the test instead of
  // passing as zero.
  const length = (name: string) => Number(new RegExp(` svg:${name}="([\\d.]+)cm"`).exec(tag)?.[1]);
  return { y: length('y'), width: length('width'), height: length('height') };
}

/** Takes one deck from nothing to its PPTX file with the tools alone. */
async function createPresentation(name: string, width: number, height: number): Promise<void> {
  const command = async (tool: string, ...args: string[]) => {
    const { status, stdout } = await run(tool, args);
    expect(status, stdout).toBe(0);
  };
  await command('project_manager', 'init', name, '--format', 'story');
  // The tool adds the format and the date to the folder's name, so the folder is found by its
  // beginning. This needs deck names of which none begins with another.
  const [folder = ''] = readdirSync(join(workFolder, 'projects')).filter((entry) => entry.startsWith(name));
  const project = `projects/${folder}`;
  const page = (colour: string) =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}"><rect width="${width}" height="${height}" fill="${colour}"/></svg>`;
  // The first notes have a heading and no text, and the second heading gives the page's number
  // instead of its file name.
  writeFiles({
    [`${project}/svg_output/01_封面.svg`]: page('#ff0000'),
    [`${project}/svg_output/02_end.svg`]: page('#0000ff'),
    [`${project}/notes/total.md`]: `# 封面\n\n---\n# 第2页\n大家好 from **${name}**\n`,
  });
  await command('svg_quality_checker', project);
  await command('total_md_split', project);
  await command('finalize_svg', project);
  await command('svg_to_pptx', project, '-s', 'final', '-o', `${name}.pptx`);
}

test('an empty folder becomes a presentation that opens, with full slides and notes under them', async (context) => {
  needProgram(context, 'loimpress', 'libreoffice-impress');
  needProgram(context, 'pdftoppm', 'poppler-utils');
  const decks = [
    { name: 'portrait', width: 1080, height: 1920 },
    { name: 'own', width: 1000, height: 500 },
  ];
  for (const { name, width, height } of decks) await createPresentation(name, width, height);
  const files = decks.map(({ name }) => `${name}.pptx`);
  // A profile inside the work folder keeps the run apart from the settings and any open window of
  // an installed office.
  const profile = `-env:UserInstallation=file://${join(workFolder, 'office')}`;
  for (const form of ['pdf', 'fodp']) {
    await runProgram('soffice', [profile, '--headless', '--convert-to', form, ...files], { cwd: workFolder });
  }
  for (const { name, width, height } of decks) {
    await runProgram('pdftoppm', ['-r', '72', `${name}.pdf`, name], { cwd: workFolder });
    const slides = ['1', '2'].map((page) => readPicture(join(workFolder, `${name}-${page}.ppm`)));
    expect(slides.map((slide) => slide.corners)).toEqual([Array(4).fill('ff0000'), Array(4).fill('0000ff')]);
    expect(slides[0]?.ratio).toBeCloseTo(width / height, 1);

    // The piece before the first page is dropped. The s flag lets the notes element run over
    // several lines.
    const notesPages = readFileSync(join(workFolder, `${name}.fodp`), 'utf8')
      .split('<draw:page ')
      .slice(1)
      .map((page) => /<presentation:notes .*<\/presentation:notes>/s.exec(page)?.[0] ?? '');
    const notes = notesPages.map((page) => page.replace(/<[^>]*>/g, '').trim());
    // The headings and the bold marks must be gone, while a page without notes text still has its
    // place in the list.
    expect(notes).toEqual(['', `大家好 from ${name}`]);
    const slide = placeOf('page-thumbnail', notesPages[1] as string);
    const text = placeOf('frame', notesPages[1] as string);
    expect(slide.width / slide.height).toBeCloseTo(width / height, 1);
    // The text has to begin below the thumbnail and end before 25.4 cm, so the two may not
    // overlap.
    expect(text.y).toBeGreaterThan(slide.y + slide.height);
    expect(text.y + text.height).toBeLessThan(25.4);
  }
});
