/*
 * Measures the pictures that lie directly in a folder, prints them as a table and saves them as a
 * CSV file beside that folder. The command line is checked first; then one pass over the sorted
 * names builds the records that both outputs share, so their numbers agree. A canvas with a
 * content area adds layout proposals, and the same lookup by canvas decides about the records'
 * layouts and the extra columns. Messages go to standard output, errors included, and the number
 * that comes back becomes the exit status.
 */
import { readdirSync, readFileSync, type Stats, statSync, writeFileSync } from 'node:fs';
import { dirname, extname, join, resolve } from 'node:path';
import { getImageDimensions } from '../images/dimensions';
import { CONTENT_AREAS, classifyRatio, computeLayout, type Layout } from '../images/layout';
import { showsThrough } from '../images/transparency';
import { CANVAS_FORMATS } from '../shared/canvasFormats';
import { runMain, startCommand } from '../shared/tool';

/**
 * Picks candidates by name only; the size is read from the bytes, so a PNG named ".jpg" is still
 * measured.
 */
const IMAGE_EXTS = /^\.(?:jpe?g|jfif|png|gif|webp|bmp|tiff?)$/i;

/**
 * Ratio and size are already rounded text for output. A missing `isClear` means that transparency
 * could not be told, and a missing `layout` that the canvas has no content area.
 */
interface ImageRecord {
  filename: string;
  width: number;
  height: number;
  ratio: string;
  sizeKb: string;
  hint: string;
  isClear?: boolean;
  layout?: Layout;
}

/** What lies at a path after following links; nothing for a link that leads nowhere or in a circle. */
function statOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

function analyzeImages(folder: string, canvas: string): ImageRecord[] {
  const area = CONTENT_AREAS.get(canvas);
  // The order of `readdirSync` is not guaranteed, and the row numbers follow from this one.
  return readdirSync(folder)
    .sort()
    .flatMap((filename) => {
      const path = join(folder, filename);
      if (!IMAGE_EXTS.test(extname(filename)) || !statOf(path)?.isFile()) return [];
      const bytes = readFileSync(path);
      // An unreadable picture becomes 0 by 0 and is caught below, before the division by the
      // height.
      const { width = 0, height = 0 } = getImageDimensions(bytes) ?? {};
      if (width <= 0 || height <= 0) {
        console.log(`[WARN] Cannot read ${filename}`);
        return [];
      }
      const ratio = width / height;
      // Takes the unrounded ratio: 1920x1080 gives 812x457, while 812 / 1.78 would come to 456.
      const layout = area && computeLayout(ratio, area.width, area.height);
      const sizeKb = (bytes.length / 1024).toFixed(1);
      const shape = { width, height, ratio: ratio.toFixed(2), hint: classifyRatio(ratio), layout };
      return { filename, ...shape, sizeKb, isClear: showsThrough(bytes) };
    });
}

function printResults(images: ImageRecord[], hasLayout: boolean): void {
  const print = (cells: (string | number)[]) => {
    // The last column has no width here, so the file name gets no trailing blanks. Longer cells
    // are not cut and push the rest of their row to the right.
    const widths = [4, 7, 7, 7, 10, 20, 13, ...(hasLayout ? [14] : [])];
    console.log(cells.map((cell, column) => String(cell).padEnd(widths[column] ?? 0)).join(''));
  };
  const rule = '='.repeat(100);
  console.log(`\n${rule}\nImage Size Analysis Report\n${rule}\n`);
  const imageHeading = hasLayout ? ['Img (SxS)'] : [];
  print(['No.', 'Width', 'Height', 'Ratio', 'Size', 'Category', 'Transparent', ...imageHeading, 'Filename']);
  console.log('-'.repeat(100));
  for (const [index, { filename, width, height, ratio, sizeKb, hint, isClear, layout }] of images.entries()) {
    // Unknown has to be tested first, or it would be shown as "no".
    const transparent = isClear === undefined ? '?' : isClear ? 'yes' : 'no';
    const imageArea = layout ? [`${layout.imageWidth}x${layout.imageHeight}`] : [];
    const name = filename.slice(0, hasLayout ? 35 : 40);
    print([index + 1, width, height, ratio, `${sizeKb}KB`, hint, transparent, ...imageArea, name]);
  }
  console.log(`${'-'.repeat(100)}\nTotal: ${images.length} images\n`);
}

/**
 * `hasLayout` must agree with the records, or headings and cells would no longer line up.
 */
function saveCsv(images: ImageRecord[], path: string, hasLayout: boolean): void {
  const heading = ['No', 'Filename', 'Width', 'Height', 'AspectRatio', 'SizeKB', 'Category'];
  if (hasLayout) heading.push('ImageArea_SxS', 'TextArea_SxS');
  const rows = images.map(({ filename, width, height, ratio, sizeKb, hint, layout }, index) => {
    // A name with a comma, quote or line break is quoted and its quotes doubled: `a, "b".png`
    // becomes `"a, ""b"".png"`.
    const name = /[",\r\n]/.test(filename) ? `"${filename.replaceAll('"', '""')}"` : filename;
    const areas = layout
      ? [`${layout.imageWidth}x${layout.imageHeight}`, `${layout.textWidth}x${layout.textHeight}`]
      : [];
    return [index + 1, name, width, height, ratio, sizeKb, hint, ...areas];
  });
  writeFileSync(path, [heading, ...rows].map((row) => `${row.join(',')}\n`).join(''));
  console.log(`\nCSV saved to: ${path}`);
}

/** The folder and the canvas; a `--canvas` without anything behind it is an argument like any other. */
function readCommandLine(args: string[]) {
  let folder: string | undefined;
  let canvas = 'ppt169';
  for (let index = 0; index < args.length; index += 1) {
    const next = args[index + 1];
    if (args[index] === '--canvas' && next !== undefined) {
      canvas = next;
      index += 1;
    } else folder ??= args[index];
  }
  // The absolute path lets `dirname` find the parent even for ".", whose own `dirname` is "."
  // again.
  return { folder: folder && resolve(folder), canvas };
}

/**
 * A folder without readable pictures is no failure: the status is 0, but no CSV file is written.
 */
function main(args: string[]): number {
  const { folder, canvas } = readCommandLine(args);
  const format = CANVAS_FORMATS.get(canvas);
  if (!folder) {
    console.log(`Usage: ${startCommand()} <images_dir> [--canvas ppt169]`);
    return 1;
  }
  if (!statOf(folder)?.isDirectory()) {
    console.log(`Error: Not a directory: ${folder}`);
    return 1;
  }
  if (!format) {
    console.log(`Error: Unknown canvas: ${canvas}`);
    return 1;
  }
  console.log(`Analyzing: ${folder}`);
  console.log(`Canvas: ${format.shortName ?? format.name} (${format.width}x${format.height})`);
  const images = analyzeImages(folder, canvas);
  if (!images.length) {
    console.log('No image files found.');
    return 0;
  }
  const hasLayout = CONTENT_AREAS.has(canvas);
  printResults(images, hasLayout);
  saveCsv(images, join(dirname(folder), 'image_analysis.csv'), hasLayout);
  return 0;
}

runMain(main);
