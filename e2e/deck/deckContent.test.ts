// What the presentation skill ships: texts that fit the agent's tools, and templates that are worth learning from.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { chromium } from 'playwright-core';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowsers } from '#desktop/browsers';
import { parseFrontmatter } from '#main/agent/prompt-skills/skillText';
import { runProgram } from '#skills/deckwright/testing';
import { answerTo, readableFiles, readShipped, SHIPPED, shippedFiles } from './deckFiles';

const shipped = shippedFiles();
const texts = shipped.filter((name) => name.endsWith('.md'));
const pages = shipped.filter((name) => name.endsWith('.svg'));

test('every text reaches the model whole', () => {
  const instructions = readShipped('SKILL.md');
  expect(parseFrontmatter(instructions)).toMatchObject({
    name: 'deckwright',
    description: expect.stringMatching(/PDF.*deckwright/),
  });
  expect(instructions.length).toBeLessThanOrEqual(11_000);
  expect(readableFiles().filter((name) => answerTo(name).length > 12_000)).toEqual([]);
});

test('the texts name only files, charts and icons that are shipped', () => {
  const names = new Set(shipped.map((name) => basename(name)));
  // Files that come into being in a user's project. The texts may name them although they are not
  // shipped.
  const inProjects = /^(digest|spec_lock|total|image_prompts|research)\.md$|^run_state\.json$/;
  const missing = texts.flatMap((text) => {
    const all = (pattern: RegExp) => readShipped(text).match(pattern) ?? [];
    // `templates` counts only with a path after it, and not for `templates/design_spec.md`. Each
    // match ends in a word character, so the full stop of a sentence is left out.
    const paths = [
      ...all(/\b(?:references|scripts|workflows|templates(?=\/(?!design_spec\.md)\w))\/[\w/.-]*\w/g),
      ...all(/(?<=data-icon=")[^"]+/g).map((icon) => `templates/icons/${icon}.svg`),
      ...all(/(?<=`)\w+_(?:chart|table|2x2)(?=`)/g).map((key) => `templates/charts/${key}.svg`),
    ];
    // Paths must exist at that very place. Bare file names need only match some shipped file,
    // whatever its folder.
    return [
      ...paths.filter((path) => !existsSync(join(SHIPPED, path))),
      ...all(/[\w-]+\.(?:md|py|cjs|json)\b/g).filter((name) => !names.has(name) && !inProjects.test(name)),
    ].map((name) => `${text}: ${name}`);
  });
  expect(missing).toEqual([]);
});

test('the indexes list exactly the charts and layouts that are there', () => {
  const { charts, categories, quickLookup } = JSON.parse(readShipped('templates/charts/charts_index.json'));
  const layouts = Object.keys(JSON.parse(readShipped('templates/layouts/layouts_index.json')));
  const keys = Object.keys(charts);
  expect([keys.length, layouts.length]).toEqual([52, 3]);
  // Equal to the keys in number and order, so each chart stands in exactly one category. The quick
  // lookup is held to less: it may leave charts out or repeat them, but not name an unknown one.
  expect(Object.values(categories).flat()).toEqual(keys);
  expect(keys).toEqual(expect.arrayContaining(Object.values(quickLookup).flat()));
  const kinds = ['01_cover', '02_toc', '03_chapter', '04_content', '05_ending'];
  const listed = [
    ...keys.map((key) => `charts/${key}`),
    ...layouts.flatMap((key) => kinds.map((kind) => `layouts/${key}/${kind}`)),
  ];
  // Works in both directions: a page that no index lists fails, and so does an entry without its
  // page. With 52 charts and 3 layouts of 5 pages each, 67 are expected.
  expect(pages.toSorted()).toEqual(listed.map((name) => `templates/${name}.svg`).sort());
});

test('templates pass the checker without a warning and stay as drawn when they are finished', async () => {
  const project = mkdtempSync(join(tmpdir(), 'templates-'));
  // The whole path becomes the file name, such as `templates_charts_x.svg`. The layouts share
  // names like `01_cover.svg`, which would overwrite each other in one folder.
  const fileOf = (folder: string, page: string) => join(project, folder, page.replaceAll('/', '_'));
  mkdirSync(join(project, 'svg_output'));
  for (const page of pages) writeFileSync(fileOf('svg_output', page), readShipped(page));
  const run = (tool: string) => runProgram(process.execPath, [join(SHIPPED, `scripts/${tool}.cjs`), project]);
  expect((await run('svg_quality_checker')).stdout).toContain(`Fully passed: ${pages.length} (100%)`);
  // Has to run before the loop, which reads its results from `svg_final`.
  await run('finalize_svg');

  const pixels = (svg: string) => sharp(Buffer.from(svg)).resize(640).raw().toBuffer();
  for (const page of pages) {
    const finished = readFileSync(fileOf('svg_final', page), 'utf8');
    expect(finished, page).not.toMatch(/data-icon|NaN|undefined/);
    // Takes out the icons that finishing has put in, so that only the rest of the drawing is
    // compared. The `s` flag lets a match run over several lines, up to the first closing group.
    const withoutIcons = finished.replace(/<!-- icon: .*?<\/g>/gs, '');
    const [before, after] = await Promise.all([pixels(readShipped(page)), pixels(withoutIcons)]);
    // Compares colour values from 0 to 255 one by one. Differences up to 40 pass, which forgives
    // slightly different edges, but a single value beyond that fails the page.
    expect(
      before.some((value, index) => Math.abs(value - (after[index] ?? 0)) > 40),
      page,
    ).toBe(false);
  }
});

test('no text of a template leaves the page or runs into another', async () => {
  const browser = await chromium.launch({ executablePath: findBrowsers()[0] });
  // Registered right after the launch, so the browser is closed even when the test fails.
  onTestFinished(() => browser.close());
  const tab = await browser.newPage();
  const faults: string[] = [];
  for (const page of pages) {
    await tab.setContent(readShipped(page));
    const found = await tab.evaluate(() => {
      const boxes = [...document.querySelectorAll('text')].map((text) => {
        const { x, width } = text.getBBox();
        // the height of the letters, without the space that a font keeps between lines
        const [baseline, size] = [Number(text.getAttribute('y')), Number.parseFloat(getComputedStyle(text).fontSize)];
        // At a baseline of 100 and a font size of 20, the box reaches from 83 to 103.
        return {
          words: text.textContent,
          left: x,
          right: x + width,
          top: baseline - 0.85 * size,
          bottom: baseline + 0.15 * size,
        };
      });
      // Each text is compared only with those after it, so a pair is reported once. The
      // comparisons are strict: boxes that merely touch do not count, nor does one that ends
      // exactly at 1280 or 720.
      return boxes.flatMap((box, index) => [
        ...(box.left < 0 || box.top < 0 || box.right > 1280 || box.bottom > 720
          ? [`${box.words} leaves the page`]
          : []),
        ...boxes
          .slice(index + 1)
          .filter(
            ({ left, right, top, bottom }) =>
              left < box.right && box.left < right && top < box.bottom && box.top < bottom,
          )
          .map(({ words }) => `${box.words} runs into ${words}`),
      ]);
    });
    // Gathers the faults of all pages before anything is expected, so one run names every one of
    // them with its page.
    faults.push(...found.map((fault) => `${page}: ${fault}`));
  }
  expect(faults).toEqual([]);
});
