/*
 * Checks the Node.js version, the command scripts and, unless `--core-only` is given, Python with
 * its packages, and prints one line for each check. The checks go through the nested `check` in
 * `main`, which turns a result into a line and a count. Core checks produce errors and Python
 * checks warnings, and errors alone make the exit status 1.
 */
import { execSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf, runMain } from '../shared/tool';

const CORE_SCRIPTS = [
  'project_manager',
  'total_md_split',
  'finalize_svg',
  'svg_to_pptx',
  'svg_quality_checker',
  'analyze_images',
];

const OPTIONAL_PACKAGES = [
  { module: 'fitz', name: 'PyMuPDF', purpose: 'PDF conversion' },
  { module: 'docx', name: 'python-docx', purpose: 'DOCX conversion' },
  { module: 'pptx', name: 'python-pptx', purpose: 'PPTX reading' },
];

/**
 * `warn` leaves the exit status alone, while an object counts as an error and its reason is
 * printed behind the label.
 */
type Result = 'ok' | 'warn' | { reason: string };

function which(command: string): string | undefined {
  const locator = process.platform === 'win32' ? 'where' : 'which';
  try {
    // A locator that finds nothing exits with a non-zero status, which makes execSync throw and
    // ends in the catch.
    const found = execSync(`${locator} ${command}`, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] });
    // The locator may print several matches, one to a line, and the first is taken. An empty line
    // becomes undefined, so that `??` in `main` moves on to the next command name.
    return found.split(/\r?\n/)[0]?.trim() || undefined;
  } catch {
    return undefined;
  }
}

function canImport(python: string, module: string): boolean {
  try {
    // Really imports the module, so a package that is installed but fails to load counts as absent
    // too. The quotes keep a path with spaces in one piece.
    execSync(`"${python}" -c "import ${module}"`, { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}

function checkRuntime(): Result {
  const { node } = process.versions;
  // parseInt stops at the first dot, so 18.19.0 is compared as 18.
  return Number.parseInt(node, 10) >= 16 ? 'ok' : { reason: `found v${node}` };
}

function main(args: string[]): number {
  let errors = 0;
  let warnings = 0;

  function check(label: string, test: () => Result) {
    let result: Result;
    try {
      result = test();
    } catch (error) {
      // A check that throws becomes a failed check, and the remaining ones still run.
      result = { reason: messageOf(error) };
    }
    if (result === 'ok') {
      console.log(`[OK] ${label}`);
    } else if (result === 'warn') {
      console.log(`[WARN] ${label}`);
      warnings += 1;
    } else {
      console.log(`[FAIL] ${label} - ${result.reason}`);
      errors += 1;
    }
  }

  console.log('\n=== Deckwright Preflight Check ===\n');
  console.log('--- Core (Node.js) ---');
  check('Node.js >= 16', checkRuntime);
  for (const script of CORE_SCRIPTS) {
    const file = `${script}.cjs`;
    check(`Script: ${file}`, () => (existsSync(join(__dirname, file)) ? 'ok' : { reason: 'not found' }));
  }

  if (!args.includes('--core-only')) {
    console.log('\n--- Optional (Python, for PDF/DOCX/PPTX conversion) ---');
    const python = which('python3') ?? which('python');
    if (!python) console.log('       Tip: Python is only needed for PDF/DOCX/PPTX source conversion');
    check('Python 3', () => (python ? 'ok' : 'warn'));
    // Without an interpreter the list is empty, so a missing Python costs one warning instead of
    // four.
    for (const { module, name, purpose } of python ? OPTIONAL_PACKAGES : []) {
      check(`Python pkg: ${name} (${purpose})`, () => (canImport(python as string, module) ? 'ok' : 'warn'));
    }
  }

  console.log('\n--- Summary ---');
  if (!errors && !warnings) console.log('All checks passed.');
  if (errors) console.log(`${errors} error(s) - these must be fixed.`);
  if (warnings) console.log(`${warnings} warning(s) - optional, pipeline can run without these.`);
  console.log('');
  return errors ? 1 : 0;
}

runMain(main);
