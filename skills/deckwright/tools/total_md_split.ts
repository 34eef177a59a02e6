/*
 * Splits a deck's notes/total.md into one Markdown file for each SVG page. Control runs straight
 * through main: it reads the arguments, lists the pages, cuts the document by their stems and
 * compares both sides. Writing comes last, so a failed check leaves no partial output. Progress
 * goes through a report function that the quiet flag silences, while failures that end the run are
 * printed in either mode and give status 1.
 */
import { existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { join, parse } from 'node:path';
import { splitSections } from '../notes/sections';
import { listPages } from '../shared/pages';
import { messageOf, type Report, readArguments, runMain, startCommand } from '../shared/tool';

const SHOWN_HEADINGS = 10;

/**
 * A missing folder is only reported here; main decides by the length of the list whether to stop.
 */
function findSvgFiles(projectPath: string): string[] {
  const folder = join(projectPath, 'svg_output');
  if (!existsSync(folder)) console.log(`Error: ${folder} directory does not exist`);
  return listPages(folder);
}

/**
 * Gives an empty text for a missing or unreadable file, so the caller can tell these from an empty
 * document only by the printed line.
 */
function readDocument(path: string): string {
  if (!existsSync(path)) {
    console.log(`Error: ${path} file does not exist`);
    return '';
  }
  try {
    // A byte order mark would otherwise stand before the "#" of a heading on the first line.
    return readFileSync(path, 'utf8').replace(/^\uFEFF/, '');
  } catch (error) {
    console.log(`Error: Unable to read file ${path}: ${messageOf(error)}`);
    return '';
  }
}

/**
 * Compares real paths, so that a link or another spelling of the same folder is recognised. Both
 * must exist first, because realpathSync throws on a missing path; an output folder still to be
 * made counts as different.
 */
function isSameFolder(folder: string, other: string): boolean {
  return existsSync(folder) && existsSync(other) && realpathSync.native(folder) === realpathSync.native(other);
}

/** Writes one file for each section and tells whether all were written. */
function splitNotes(sections: Map<string, string>, outputFolder: string, report: Report): boolean {
  mkdirSync(outputFolder, { recursive: true });
  let written = 0;
  for (const [stem, text] of sections) {
    const path = join(outputFolder, `${stem}.md`);
    try {
      // Replaces an existing file of that name. The error is caught for each file, so later
      // sections are still written and only the count tells of the failure.
      writeFileSync(path, text);
      report(`  Generated: ${stem}.md`);
      written += 1;
    } catch (error) {
      report(`  Error: Unable to write file ${path}: ${messageOf(error)}`);
    }
  }
  report(`\n[Done] Successfully generated ${written}/${sections.size} file(s)`);
  return written === sections.size;
}

/** Cuts the document into the pages' notes and tells which headings belong to no page. */
function parseTotalMd(path: string, stems: string[], report: Report): Map<string, string> {
  const { sections, unmatchedHeadings } = splitSections(readDocument(path), stems);
  if (unmatchedHeadings.length) {
    report('\n[Notice] Found unmatched headings (ignored):');
    for (const title of unmatchedHeadings.slice(0, SHOWN_HEADINGS)) report(`  - ${title}`);
    // With 13 unmatched headings, ten are listed and the last line says "... and 3 more".
    const others = unmatchedHeadings.length - SHOWN_HEADINGS;
    if (others > 0) report(`  ... and ${others} more`);
  }
  return sections;
}

function main(args: string[]): number {
  const {
    operand: projectPath,
    flags,
    values,
  } = readArguments(args, {
    flags: { '-q': 'quiet', '--quiet': 'quiet' },
    values: { '-o': 'output', '--output': 'output' },
  });
  // Takes the place of console.log for progress only; errors call console.log directly and so
  // appear in quiet mode too.
  const report = flags.has('quiet') ? () => {} : console.log;
  const fail = (line: string) => {
    console.log(line);
    return 1;
  };
  if (!projectPath) return fail(`Usage: ${startCommand()} <project_path> [-o output_dir] [-q]`);
  if (!existsSync(projectPath)) return fail(`Error: Path does not exist: ${projectPath}`);
  const notesFolder = join(projectPath, 'notes');
  // An output folder from the arguments is not joined to the project path.
  const outputFolder = values.output ?? notesFolder;
  report('Deckwright - Speaker Notes Splitting Tool');
  report('='.repeat(50));
  report(`  Project path: ${projectPath}`);
  report(`  Output directory: ${outputFolder}\n`);

  const pages = findSvgFiles(projectPath);
  if (!pages.length) return fail('Error: No SVG files found');
  report(`  Found ${pages.length} SVG file(s)`);
  const stems = pages.map((page) => parse(page).name);
  // Ignores case because Total.md and total.md are one file on some file systems.
  const namesake = stems.find((stem) => stem.toLowerCase() === 'total');
  // Has to come before any writing, as the page's notes would overwrite their own source. With
  // another output folder the name does no harm.
  if (namesake && isSameFolder(outputFolder, notesFolder)) {
    return fail(`Error: The notes of ${namesake}.svg would replace total.md; give the page another name`);
  }

  const sections = parseTotalMd(join(notesFolder, 'total.md'), stems, report);
  if (!sections.size) return fail('Error: No notes content found');
  report(`  Found ${sections.size} notes section(s)\n`);
  // Asks for the key and not for the text, so a section with an empty text counts as present.
  const missing = stems.filter((stem) => !sections.has(stem));
  if (missing.length) {
    console.log('Error: SVG files and notes do not match');
    console.log(`  Missing notes: ${missing.join(', ')}`);
    return fail('\nPlease regenerate the notes file to ensure every SVG has corresponding notes.');
  }
  report('[OK] SVG files and notes have one-to-one correspondence\n');

  if (!splitNotes(sections, outputFolder, report)) return fail('\n[Failed] Notes splitting failed');
  report('\n[Done] Notes splitting complete');
  return 0;
}

runMain(main);
