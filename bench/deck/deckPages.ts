// Finishing pages and converting web pages, with the presentation skill's built tools.
import { execFileSync } from 'node:child_process';
import { randomFillSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseHTML } from '#skills/deckwright/web/metadata';
import { htmlToMarkdown } from '#skills/deckwright/web/toMarkdown';
import { compareTimes } from '../tools';

/**
 * Found from the working directory, so this must run from the folder that holds resources.
 */
const scripts = resolve('resources/bundled-skills/deckwright/scripts');
const PAGES = 60;
/**
 * A fraction, 1,666,666.67, which Buffer.alloc cuts to whole bytes.
 */
const PICTURE_BYTES = 100_000_000 / PAGES;

async function inTemporaryFolder<Result>(work: (folder: string) => Promise<Result> | Result): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  try {
    // Without await the folder would be gone before asynchronous work has finished.
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** A PNG header before random bytes: nothing here decodes the pixels. */
function picture(): Buffer {
  const bytes = randomFillSync(Buffer.alloc(PICTURE_BYTES));
  // As latin1 \x89 stays one byte; UTF-8 would make it two and shift the letters.
  bytes.write('\x89PNG', 0, 'latin1');
  // The offsets of width and height in a PNG's first chunk.
  bytes.writeUInt32BE(1600, 16);
  bytes.writeUInt32BE(900, 20);
  return bytes;
}

function page(name: string): string {
  // The first line gets 0 and stays at y 100; the others each go 36 lower, down to 496.
  const lines = Array.from({ length: 12 }, (_, line) => `<tspan x="80" dy="${line && 36}">第 ${line} 行 text</tspan>`);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">
  <image href="../images/${name}.png" x="640" y="0" width="640" height="720"/>
  <rect x="40" y="40" width="560" height="640" rx="16" fill="#f5f5f5"/>
  <text x="80" y="100" font-size="24">${lines.join('')}</text>
</svg>`;
}

function writeProject(folder: string): void {
  for (const name of ['svg_output', 'images', 'copy']) mkdirSync(join(folder, name));
  // From 10 to 69, so that names in alphabetical order are in numerical order too.
  for (let number = 10; number < 10 + PAGES; number += 1) {
    writeFileSync(join(folder, 'svg_output', `${number}.svg`), page(String(number)));
    writeFileSync(join(folder, 'images', `${number}.png`), picture());
  }
}

/** An article of the given length, after some tags that nothing closes. */
function webPage(length: number, unclosed: number): string {
  const section = `<div class="section"><h2>第一节</h2>
    <p><span style="color:#333">这是一段<b>重要</b>的文字，with <a href="/a?x=1&amp;y=2">a link</a>.</span></p>
    <ul><li>one</li><li>two</li></ul><img src="/picture.png" alt="图">
    <table><tr><th>a</th><th>b</th></tr><tr><td>1</td><td>&nbsp;2</td></tr></table></div>\n`;
  const start = `<html><body><div class="main-content">${'<div>'.repeat(unclosed)}`;
  // repeat cuts the fraction, so the page ends up to one section short of the length. The unclosed
  // tags count towards it and nest: 20,000 of them take 100,000 characters.
  return start + section.repeat((length - start.length) / section.length);
}

/**
 * Compares a page with one of half its length and half its unclosed tags. Work that grows evenly
 * gives a ratio near 2, and work that grows with the square near 4, beyond the aim of 2.5.
 */
function measureConversion(name: string, unclosed: number) {
  return {
    name,
    run: () => {
      const half = webPage(2_500_000, unclosed / 2);
      const whole = webPage(5_000_000, unclosed);
      const convert = (page: string) => () => htmlToMarkdown(parseHTML(page).content, new Map());
      return Promise.resolve({
        ...compareTimes(7, convert(whole), convert(half)),
        aim: 'at most 2.5 times half of that page',
      });
    },
  };
}

export const measurements = [
  {
    name: 'finalize_svg on 60 pages with 100 MB of pictures',
    run: () =>
      inTemporaryFolder((folder) => {
        writeProject(folder);
        const tool = join(scripts, 'finalize_svg.cjs');
        // The time includes starting a Node process, and each run meets what the last one left in
        // the folder.
        const finalize = () => execFileSync(process.execPath, [tool, folder]);
        const copyOnce = () => {
          for (const name of readdirSync(join(folder, 'svg_output'))) {
            const text = readFileSync(join(folder, 'svg_output', name), 'utf8');
            // Base64 makes the pictures a third larger, so about 133 MB are written.
            const data = readFileSync(join(folder, 'images', name.replace('.svg', '.png'))).toString('base64');
            writeFileSync(join(folder, 'copy', name), text + data);
          }
        };
        return {
          ...compareTimes(3, finalize, copyOnce),
          aim: 'at most 6 times reading and writing them once as Base64',
        };
      }),
  },
  measureConversion('web_to_md on a page of 5 MB', 0),
  measureConversion('web_to_md on a page of 5 MB with 20,000 unclosed div tags', 20_000),
];
