/*
 * Rebuilds a project's svg_final folder as a copy of svg_output and rewrites the SVG pages in that
 * copy, so the source pages stay as they were. The command line yields a project path and a set of
 * step names, and the old svg_final is removed once the source is known to hold well-formed pages.
 * Each page then passes through the enabled steps in memory, a step finding its edits in the text
 * that the previous one left. Counts and notices are gathered across the pages and printed after
 * the last one.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { applyEdits, type Edit } from '../finalize/edits';
import { embedIconsInFile } from '../finalize/icons';
import { fixImageAspectInSvg } from '../finalize/imageAspect';
import { declareXlink, embedImagesInSvg } from '../finalize/imageData';
import { resolvePercentages } from '../finalize/percentages';
import { processRoundedRects } from '../finalize/roundedRects';
import { flattenTspanInSvg } from '../finalize/text';
import { copyTree } from '../shared/files';
import { listPages } from '../shared/pages';
import { readArguments, runMain, startCommand } from '../shared/tool';
import { listXmlFaults } from '../shared/wellFormed';

interface Step {
  name: string;
  heading: string;
  /** The result line for a count above zero, behind the count, and that for none. */
  some: string;
  none: string;
  /** Whether the count is that of changed pages rather than that of changes. */
  countsPages?: boolean;
  /** Whether a page takes this step behind all others, which then don't have to carry the megabytes that it adds. */
  isLast?: boolean;
  /**
   * The edits refer to exactly the text passed in, which already holds the changes of earlier
   * steps. An empty list means the step has nothing to do on this page.
   */
  findEdits(page: string, pagePath: string): Edit[];
}

const ICON_FOLDER = join(__dirname, '../templates/icons');

/**
 * The position here is both the running order, apart from `isLast`, and the number printed: with
 * `--only fix-rounded` the heading still reads [6/6].
 */
const ALL_STEPS: Step[] = [
  {
    name: 'embed-icons',
    heading: 'Embedding icons...',
    some: 'icon(s) embedded',
    none: 'No icons',
    findEdits: (page) => embedIconsInFile(page, ICON_FOLDER),
  },
  {
    name: 'crop-images',
    heading: 'Smart cropping images...',
    some: '',
    none: 'Skipped (image cropping requires sharp)',
    // Finding no edits leaves the step without a count, so its `none` line is what gets printed.
    findEdits: () => [],
  },
  {
    name: 'fix-aspect',
    heading: 'Fixing image aspect ratios...',
    some: 'image(s) fixed',
    none: 'No images',
    findEdits: fixImageAspectInSvg,
  },
  {
    name: 'embed-images',
    heading: 'Embedding images...',
    some: 'image(s) embedded',
    none: 'No images',
    isLast: true,
    findEdits: embedImagesInSvg,
  },
  {
    name: 'flatten-text',
    heading: 'Flattening text...',
    some: 'file(s) processed',
    none: 'No processing needed',
    countsPages: true,
    findEdits: flattenTspanInSvg,
  },
  {
    name: 'fix-rounded',
    heading: 'Converting rounded rects to Path...',
    some: 'rounded rectangle(s) converted',
    none: 'No rounded rectangles',
    findEdits: processRoundedRects,
  },
];

/** `--only` takes every word up to the next one that begins with two hyphens as the name of a step. */
function readCommandLine(args: string[]) {
  const others: string[] = [];
  let only: Set<string> | undefined;
  let isListing = false;
  for (const word of args) {
    // A word with two hyphens ends the list: `deck --only fix-aspect --quiet` puts fix-aspect into
    // `only` and leaves `deck` and `--quiet` for readArguments.
    if (word.startsWith('--')) isListing = word === '--only';
    // A repeated `--only` adds to the names gathered so far instead of starting over.
    if (word === '--only') only ??= new Set();
    else if (isListing) only?.add(word);
    else others.push(word);
  }
  const { operand, flags } = readArguments(others, {
    flags: { '-q': 'quiet', '--quiet': 'quiet', '--compress': 'compress' },
    values: { '--max-dimension': 'maxDimension' },
  });
  // Without `--only` the set holds the names of all steps. An `--only` with no names stays an
  // empty set, because `??` replaces just undefined, and then no step runs.
  return { project: operand, isQuiet: flags.has('quiet'), steps: new Set(only ?? ALL_STEPS.map(({ name }) => name)) };
}

/** Runs the steps over one page, which is written once, and adds up what each of them changed and has to say. */
function finalizePage(pagePath: string, steps: Step[], counts: Map<Step, number>, notices: Set<string>): void {
  const original = readFileSync(pagePath, 'utf8');
  // Percentages are resolved whatever steps were chosen, and before them, so the steps see the
  // resolved values. This work appears in no count.
  let page = applyEdits(original, resolvePercentages(original));
  for (const step of [...steps.filter(({ isLast }) => !isLast), ...steps.filter(({ isLast }) => isLast)]) {
    const edits = step.findEdits(page, pagePath);
    if (!edits.length) continue;
    // Applied before the next step searches, since that step must find its edits in the current
    // text.
    page = applyEdits(page, edits);
    // Three icons on one page add 3, while three edits of a step with `countsPages` add 1.
    counts.set(step, (counts.get(step) ?? 0) + (step.countsPages ? 1 : edits.length));
    for (const { notice } of edits) if (notice) notices.add(notice);
  }
  // Compared with the text as read, so a page with nothing but resolved percentages is written
  // too, and an untouched one stays the plain copy.
  if (page !== original) writeFileSync(pagePath, declareXlink(page));
}

function finalizeProject(project: string, enabled: ReadonlySet<string>, isQuiet: boolean): boolean {
  const source = join(project, 'svg_output');
  const target = join(project, 'svg_final');
  // Silences progress alone; the [ERROR] lines call console.log directly and appear in quiet mode
  // too.
  const progress = isQuiet ? () => {} : console.log;
  if (!existsSync(source)) {
    console.log(`[ERROR] svg_output directory not found: ${source}`);
    return false;
  }
  const pages = listPages(source);
  if (!pages.length) {
    console.log('[ERROR] No SVG files in svg_output');
    return false;
  }
  // Has to come before the removal below: a faulty page then ends the run with the previous
  // svg_final still in place.
  const faults = listXmlFaults(source, pages);
  if (faults.length) {
    for (const fault of faults) console.log(`[ERROR] ${fault}`);
    return false;
  }
  progress(`\n[DIR] Project: ${basename(resolve(project))}\n[FILE] ${pages.length} SVG file(s)\n`);

  // Clearing the folder first keeps pages that were since deleted from svg_output from lingering.
  // `force` lets the first run pass, when there is no folder yet.
  rmSync(target, { recursive: true, force: true });
  copyTree(source, target);
  const steps = ALL_STEPS.filter(({ name }) => enabled.has(name));
  const counts = new Map<Step, number>();
  const notices = new Set<string>();
  // The names were listed in the source folder but hold for the copy, which has the same layout.
  for (const page of pages) finalizePage(join(target, page), steps, counts, notices);
  for (const step of steps) {
    // Undefined for a step that changed nothing, which selects the `none` line.
    const count = counts.get(step);
    progress(`[${ALL_STEPS.indexOf(step) + 1}/${ALL_STEPS.length}] ${step.heading}`);
    progress(`      ${count ? `${count} ${step.some}` : step.none}`);
  }
  for (const notice of notices) progress(`[WARN] ${notice}`);
  progress(`\n[OK] Done!\n\nNext steps:\n  node scripts/svg_to_pptx.cjs "${project}" -s final`);
  return true;
}

function main(args: string[]): number {
  const { project, isQuiet, steps } = readCommandLine(args);
  if (project === undefined) {
    console.log(`Usage: ${startCommand()} <project_directory> [--only step1 step2] [-q]`);
    return 1;
  }
  if (!existsSync(project)) {
    console.log(`[ERROR] Project directory does not exist: ${project}`);
    return 1;
  }
  return finalizeProject(project, steps, isQuiet) ? 0 : 1;
}

runMain(main);
