// Finishing pages and converting web pages, with the presentation skill's built tools.
import { execFileSync } from 'node:child_process';
import { randomFillSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

/**
 * Depends on the working directory, which must be the one holding resources.
 */
const scripts = resolve('resources/bundled-skills/deckwright/scripts');
const PAGES = 60;
/**
 * 60 times the whole bytes that Buffer.alloc takes from this, 1,666,666, make 99,999,960.
 */
const PICTURE_BYTES = 100_000_000 / PAGES;

/**
 * Fits synchronous work alone: a promise would not be awaited, and only its start would be timed.
 */
function timeOf(work: () => void): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/** The fastest of some runs, since whatever else the machine does only ever adds time. */
function bestOf(runs: number, work: () => void): number {
  return Math.min(...Array.from({ length: runs }, () => timeOf(work)));
}

async function inTemporaryFolder<Result>(work: (folder: string) => Promise<Result> | Result): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  try {
    // Awaiting here keeps the folder until work has settled, whether it answers or throws.
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** A PNG header before random bytes: nothing here decodes the pixels. */
function picture(): Buffer {
  const bytes = randomFillSync(Buffer.alloc(PICTURE_BYTES));
  // The first PNG byte lies above 127, and latin1 writes it as a single byte.
  bytes.write('\x89PNG', 0, 'latin1');
  // A picture of 1600 by 900, stated where a PNG's header has its size.
  bytes.writeUInt32BE(1600, 16);
  bytes.writeUInt32BE(900, 20);
  return bytes;
}

function page(name: string): string {
  // 0 && 36 is 0, so the first line keeps the baseline of the text around it.
  const lines = Array.from({ length: 12 }, (_, line) => `<tspan x="80" dy="${line && 36}">第 ${line} 行 text</tspan>`);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">
  <image href="../images/${name}.png" x="640" y="0" width="640" height="720"/>
  <rect x="40" y="40" width="560" height="640" rx="16" fill="#f5f5f5"/>
  <text x="80" y="100" font-size="24">${lines.join('')}</text>
</svg>`;
}

function writeProject(folder: string): void {
  for (const name of ['svg_output', 'images', 'copy']) mkdirSync(join(folder, name));
  // Two digits throughout, up to 69, so sorting by name keeps the pages in order.
  for (let number = 10; number < 10 + PAGES; number += 1) {
    writeFileSync(join(folder, 'svg_output', `${number}.svg`), page(String(number)));
    writeFileSync(join(folder, 'images', `${number}.png`), picture());
  }
}

export const measurements = [
  {
    name: 'finalize_svg on 60 pages with 100 MB of pictures',
    run: () =>
      inTemporaryFolder((folder) => {
        writeProject(folder);
        // The bare work for each page: read the drawing and its picture, encode, write once. The
        // results go to copy, so svg_output and images are unchanged when the tool starts.
        const reference = bestOf(3, () => {
          for (const name of readdirSync(join(folder, 'svg_output'))) {
            const text = readFileSync(join(folder, 'svg_output', name), 'utf8');
            const data = readFileSync(join(folder, 'images', name.replace('.svg', '.png'))).toString('base64');
            writeFileSync(join(folder, 'copy', name), text + data);
          }
        });
        const tool = join(scripts, 'finalize_svg.cjs');
        const value = bestOf(3, () => execFileSync(process.execPath, [tool, folder]));
        return { value, reference, unit: 'ms', aim: 'at most 6 times reading and writing them once as Base64' };
      }),
  },
];
