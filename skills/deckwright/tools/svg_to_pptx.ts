/*
 * Builds a PowerPoint file in which each SVG page of a project fills one slide as a picture, with
 * speaker notes where there are any. main settles the folders, options and output path and refuses
 * missing or malformed pages; buildPptx then reads pages and notes, picks one canvas size and
 * packs the parts into a zip. Nothing is written until these checks have passed and the archive is
 * complete in memory. Progress goes through a report function that the quiet flag silences.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join, parse } from 'node:path';
import { findNotes, mdToPlainText } from '../notes/speakerNotes';
import { presentationParts } from '../pptx/package';
import { chooseCanvas, getProjectInfo, presentationFileName } from '../pptx/project';
import { EMU_PER_PIXEL } from '../pptx/slides';
import { createZip } from '../pptx/zip';
import { writeWhole } from '../shared/files';
import { listPages } from '../shared/pages';
import { type Report, readArguments, runMain, startCommand } from '../shared/tool';
import { listXmlFaults } from '../shared/wellFormed';

/**
 * Several spellings lead to one key. Options under "ignored" are accepted without effect; those
 * under values must be listed there so that their value is used up, or "fade" in "-t fade" could
 * pass for the project path.
 */
const OPTIONS = {
  flags: {
    '-q': 'quiet',
    '--quiet': 'quiet',
    '--no-notes': 'no-notes',
    '--native': 'ignored',
    '--no-compat': 'ignored',
  },
  values: {
    '-s': 'source',
    '--source': 'source',
    '-o': 'output',
    '--output': 'output',
    '-f': 'format',
    '--format': 'format',
    '--only': 'ignored',
    '-t': 'ignored',
    '--transition': 'ignored',
    '--transition-duration': 'ignored',
    '--auto-advance': 'ignored',
  },
} as const;

const SOURCE_FOLDERS = new Map([
  ['output', 'svg_output'],
  ['final', 'svg_final'],
]);

/** Gives the folder that holds the pages: the wanted one, or that of the unfinished pages where it is missing. */
function chooseSourceFolder(projectPath: string, source: string): string {
  // A name outside the map is taken as the folder's own name within the project.
  const folder = SOURCE_FOLDERS.get(source) ?? source;
  if (existsSync(join(projectPath, folder))) return folder;
  console.log(`  Warning: ${folder} not found, trying svg_output`);
  return 'svg_output';
}

interface Deck {
  pagesFolder: string;
  /** The names of the page files in page order. */
  files: string[];
  /** Left out for a presentation without notes. */
  notesFolder?: string;
  format?: string;
}

function buildPptx({ pagesFolder, files, notesFolder, format }: Deck, outputPath: string, report: Report): void {
  // stems, files and pages share one index, which ties a note to its page.
  const stems = files.map((file) => parse(file).name);
  const notes = notesFolder === undefined ? new Map<string, string>() : findNotes(notesFolder, stems);
  const pages = files.map((file, index) => ({
    svg: readFileSync(join(pagesFolder, file)),
    notes: mdToPlainText(notes.get(stems[index] as string) ?? ''),
  }));
  // The first page may help to choose the canvas, and the result holds for the whole presentation.
  // The list can't be empty here, because main has returned before.
  const { width, height } = chooseCanvas(format, pages[0]?.svg as Buffer, report);
  report(`  Slide dimensions: ${width} x ${height} px`);
  report(`  SVG file count: ${files.length}`);
  report('  Mode: SVG image (pure SVG)');
  // Counts the notes that were found, while the closing line counts those with text left, so the
  // two numbers can differ.
  if (notes.size) report(`  Speaker notes: ${notes.size} page(s)`);
  report('');

  files.forEach((file, index) => {
    report(`  [${index + 1}/${files.length}] ${file} (SVG)${pages[index]?.notes ? ' +notes' : ''}`);
  });
  // Slide sizes are given in EMU, 9525 to a pixel: 1280 x 720 becomes 12192000 x 6858000.
  const archive = createZip(presentationParts(pages, { cx: width * EMU_PER_PIXEL, cy: height * EMU_PER_PIXEL }));
  // The output folder is made after the archive is built, so a failure while reading or packing
  // leaves no empty folder.
  mkdirSync(dirname(outputPath), { recursive: true });
  writeWhole(outputPath, archive);
  report(`\n[Done] Saved: ${outputPath}`);
  report(`  Slides: ${files.length}, Notes: ${pages.filter((page) => page.notes).length}`);
}

function main(args: string[]): number {
  const { operand: projectPath, flags, values } = readArguments(args, OPTIONS);
  // Quiet silences progress alone; the error messages below go straight to console.log.
  const report = flags.has('quiet') ? () => {} : console.log;
  if (!projectPath) {
    console.log(`Usage: ${startCommand()} <project_path> -s final [-o output.pptx] [--no-notes]`);
    return 1;
  }
  if (!existsSync(projectPath)) {
    console.log(`Error: Path does not exist: ${projectPath}`);
    return 1;
  }
  const project = getProjectInfo(projectPath);
  const sourceFolder = chooseSourceFolder(projectPath, values.source ?? 'output');
  const files = listPages(join(projectPath, sourceFolder));
  if (!files.length) {
    console.log('Error: No SVG files found');
    return 1;
  }
  // A malformed page would give a blank slide, so its faults stop the run while nothing has been
  // written yet.
  const faults = listXmlFaults(join(projectPath, sourceFolder), files);
  if (faults.length) {
    for (const fault of faults) console.log(`Error: ${fault}`);
    return 1;
  }
  // A given output path is relative to the current folder, not to the project; the default lies in
  // the project's exports folder.
  const outputPath = values.output ?? join(projectPath, 'exports', presentationFileName(project.name, new Date()));
  report('Deckwright - SVG to PPTX Tool');
  report('='.repeat(50));
  report(`  Project path: ${projectPath}`);
  report(`  SVG directory: ${sourceFolder}`);
  report(`  Output file: ${outputPath}\n`);

  // A format from the command line wins over that of the project. Leaving notesFolder undefined
  // means that notes aren't even looked for.
  const deck = {
    pagesFolder: join(projectPath, sourceFolder),
    files,
    notesFolder: flags.has('no-notes') ? undefined : join(projectPath, 'notes'),
    format: values.format ?? project.format,
  };
  buildPptx(deck, outputPath, report);
  return 0;
}

runMain(main);
