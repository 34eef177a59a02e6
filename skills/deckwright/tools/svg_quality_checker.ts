/*
 * Checks one SVG file, or the pages of a folder, and prints the findings page by page, followed by
 * a summary. The target is first resolved to a list of paths; the findings of a path are then
 * added to one shared summary and printed before the next is read. The rules themselves come from
 * checkPage, while this code turns unreadable files into findings, counts, and chooses the exit
 * status. Errors make the run fail, warnings don't.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { checkPage, type Findings } from '../check/checkPage';
import { listPages } from '../shared/pages';
import { messageOf, runMain, startCommand } from '../shared/tool';

/** How often each kind of error occurred; the first kind whose word is in a message takes it. */
const CATEGORIES = [
  { word: 'viewbox', name: 'viewBox issues' },
  { word: 'font', name: 'Font issues' },
  { word: 'foreignobject', name: 'foreignObject' },
  { word: '', name: 'Other' },
];

/**
 * A file adds to exactly one of passed, warnings and errors, so these three sum to total.
 * issueTypes counts messages instead, so its numbers can exceed the number of files.
 */
interface Summary {
  total: number;
  passed: number;
  warnings: number;
  errors: number;
  issueTypes: Map<string, number>;
}

/** The files that a target stands for: itself, the pages of a project, or those of a plain folder. */
function filesOf(target: string): string[] {
  const path = resolve(target);
  if (!existsSync(path)) {
    console.log(`[ERROR] Directory does not exist: ${target}`);
    return [];
  }
  if (!statSync(path).isDirectory()) return [path];
  // A folder that contains svg_output is taken for a project, and pages lying directly in it are
  // then left out.
  const pages = join(path, 'svg_output');
  const folder = existsSync(pages) ? pages : path;
  const files = listPages(folder).map((name) => join(folder, name));
  if (!files.length) console.log('[WARN] No SVG files found');
  return files;
}

function checkFile(path: string, expectedKey?: string): Findings {
  if (!existsSync(path)) return { errors: ['File does not exist'], warnings: [] };
  try {
    return checkPage(readFileSync(path, 'utf8'), dirname(path), expectedKey);
  } catch (error) {
    // A failure becomes an error of this one file, so the remaining files are still checked.
    return { errors: [`Failed to read file: ${messageOf(error)}`], warnings: [] };
  }
}

function count(summary: Summary, { errors, warnings }: Findings): void {
  summary.total += 1;
  // The worst finding decides: a file with both errors and warnings counts under errors.
  summary[errors.length ? 'errors' : warnings.length ? 'warnings' : 'passed'] += 1;
  for (const message of errors) {
    const name = CATEGORIES.find(({ word }) => message.toLowerCase().includes(word))?.name ?? '';
    summary.issueTypes.set(name, (summary.issueTypes.get(name) ?? 0) + 1);
  }
}

function printResult(file: string, { errors, warnings, viewbox }: Findings): void {
  if (errors.length) console.log(`[ERROR] ${file} - Failed`);
  else if (warnings.length) console.log(`[WARN] ${file} - Passed (with warnings)`);
  else console.log(`[OK] ${file} - Passed`);
  if (viewbox) console.log(`   viewBox: ${viewbox}`);
  for (const message of errors) console.log(`   [ERROR] ${message}`);
  // Errors are printed in full, but warnings stop after two: five warnings give two lines and "...
  // and 3 more warning(s)".
  for (const message of warnings.slice(0, 2)) console.log(`   [WARN] ${message}`);
  if (warnings.length > 2) console.log(`   ... and ${warnings.length - 2} more warning(s)`);
  console.log('');
}

function printSummary({ total, passed, warnings, errors, issueTypes }: Summary): void {
  // Without files the share is 0%, where dividing 0 by 0 would print NaN.
  const share = (part: number) => `${part} (${total ? Math.round((part / total) * 100) : 0}%)`;
  const rule = '='.repeat(80);
  console.log(`${rule}\n[SUMMARY] Check Summary\n${rule}\n`);
  console.log(`Total files: ${total}`);
  console.log(`  [OK] Fully passed: ${share(passed)}`);
  console.log(`  [WARN] With warnings: ${share(warnings)}`);
  console.log(`  [ERROR] With errors: ${share(errors)}`);
  if (issueTypes.size) {
    console.log('\nIssue categories:');
    // The sort is stable, so categories with equal counts stay in the order in which they first
    // occurred.
    const mostFirst = [...issueTypes].sort(([, a], [, b]) => b - a);
    for (const [category, occurrences] of mostFirst) console.log(`  ${category}: ${occurrences}`);
  }
  if (errors || warnings) {
    console.log('\n[TIP] Common fixes:');
    console.log('  1. viewBox issues: Ensure consistency with canvas format');
    console.log('  2. foreignObject: Use <text> + <tspan> for manual line breaks');
    console.log('  3. Font issues: end every font-family stack with a PPT-safe family');
  }
}

function main(args: string[]): number {
  // The target must be the first argument; an option put before it would be taken as the path.
  const [target] = args;
  if (target === undefined) {
    console.log(`Usage: ${startCommand()} <svg_file|directory> [--format ppt169]`);
    return 0;
  }
  // When --format is the last word, the index points past the end and the key is undefined, the
  // same as without the option.
  const expectedKey = args.includes('--format') ? args[args.indexOf('--format') + 1] : undefined;
  const summary: Summary = { total: 0, passed: 0, warnings: 0, errors: 0, issueTypes: new Map() };
  const files = filesOf(target);
  if (files.length) console.log(`\n[SCAN] Checking ${files.length} SVG file(s)...\n`);
  for (const path of files) {
    const findings = checkFile(path, expectedKey);
    count(summary, findings);
    printResult(basename(path), findings);
  }
  printSummary(summary);
  // A missing target yields no files and so no errors, hence the second test. A folder that exists
  // but has no pages ends with 0.
  return summary.errors || !existsSync(target) ? 1 : 0;
}

runMain(main);
