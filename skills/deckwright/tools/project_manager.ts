/*
 * Offers the project functions as commands: the first word picks one from `COMMANDS`, and the
 * remaining words are its arguments. A command reads these, calls into the project modules, prints
 * the outcome and returns the exit status. Whatever it throws, a missing argument included, is
 * caught in `main` and becomes one [ERROR] line with status 1.
 */
import { initProject } from '../project/create';
import { importSources } from '../project/importSources';
import { getProjectInfo, validateProject } from '../project/inspect';
import { messageOf, runMain, startCommand } from '../shared/tool';

const RULE = '='.repeat(60);

function printList(heading: string, items: string[]) {
  // An empty list leaves out its heading as well.
  if (!items.length) return;
  console.log(`\n${heading}`);
  for (const item of items) console.log(`  - ${item}`);
}

function requireProject(args: string[]): string {
  // An empty string counts as missing, just like no argument.
  if (!args[0]) throw new Error('Project path required');
  return args[0];
}

function init([name, ...options]: string[]): number {
  if (!name) throw new Error('Project name is required');
  const chosen = new Map([
    ['--format', 'ppt169'],
    ['--dir', 'projects'],
  ]);
  // Stops before the last word, which could have no value behind it, so `Deck --format` keeps
  // ppt169. Unknown words are skipped one at a time, and of a repeated option the last value
  // holds.
  for (let index = 0; index + 1 < options.length; index += 1) {
    const option = options[index] as string;
    if (!chosen.has(option)) continue;
    // Steps over the value so that it isn't read as an option itself: `--dir --format` chooses a
    // folder called `--format`.
    index += 1;
    chosen.set(option, options[index] as string);
  }
  const path = initProject(name, chosen.get('--format') as string, chosen.get('--dir') as string);
  console.log(`[OK] Project initialized: ${path}`);
  return 0;
}

function importCommand(args: string[]): number {
  const path = requireProject(args);
  const words = args.slice(1);
  const sources = words.filter((word) => word !== '--move' && word !== '--copy');
  // `--copy` wins when both are given, and with neither the flag passed on is false.
  const summary = importSources(path, sources, words.includes('--move') && !words.includes('--copy'));
  console.log(`[OK] Imported sources into: ${path}`);
  printList('Archived:', summary.archived);
  printList('Markdown:', summary.markdown);
  printList('Notes:', summary.notes);
  printList('Skipped:', summary.skipped);
  return 0;
}

function validate(args: string[]): number {
  const path = requireProject(args);
  const { valid, errors, warnings } = validateProject(path);
  console.log(`\nProject validation: ${path}`);
  console.log(RULE);
  printList('[ERROR]', errors);
  printList('[WARN]', warnings);
  if (!valid) console.log('\n[ERROR] Project structure is invalid.');
  else if (warnings.length) console.log('\n[OK] Project structure is valid, with warnings.');
  else console.log('\n[OK] Project structure is complete.');
  // Warnings alone still give status 0.
  return valid ? 0 : 1;
}

function info(args: string[]): number {
  const project = getProjectInfo(requireProject(args));
  const yesNo = (value: boolean) => (value ? 'Yes' : 'No');
  console.log(`\nProject info: ${project.name}`);
  console.log(RULE);
  console.log(`Path: ${project.path}`);
  console.log(`Exists: ${yesNo(project.exists)}`);
  console.log(`SVG files: ${project.svgCount}`);
  console.log(`Design spec: ${yesNo(project.hasSpec)}`);
  console.log(`Source materials: ${yesNo(project.hasSource)}`);
  console.log(`Source count: ${project.sourceCount}`);
  console.log(`Canvas format: ${project.formatName}`);
  console.log(`Created: ${project.dateFormatted}`);
  return 0;
}

/**
 * A Map finds nothing for inherited names such as `toString`, as an object literal would. Its
 * order is also that of the names in the usage text.
 */
const COMMANDS = new Map([
  ['init', init],
  ['import-sources', importCommand],
  ['validate', validate],
  ['info', info],
]);

function main([word, ...args]: string[]): number {
  if (!word) {
    console.log(`Usage: ${startCommand()} <command> [args]`);
    console.log(`Commands: ${[...COMMANDS.keys()].join(', ')}`);
    return 1;
  }
  try {
    const command = COMMANDS.get(word);
    if (!command) throw new Error(`Unknown command: ${word}`);
    // The commands are synchronous, so their exceptions reach the catch below. A command that
    // returned a promise would need an await here.
    return command(args);
  } catch (error) {
    console.log(`[ERROR] ${messageOf(error)}`);
    return 1;
  }
}

runMain(main);
