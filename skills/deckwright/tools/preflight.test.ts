/*
 * Runs the preflight command and checks its printed lines and exit status. One test replaces PATH
 * with a folder of tiny shell scripts, so the outcome doesn't depend on the Python of the machine.
 * The other deletes a script from the skill folder, which is why its passing run comes first.
 */
import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { useSkill } from '../testing';

const { run, skillFolder, workFolder } = useSkill();

/** A folder of programs that holds `which` and, when asked for, an interpreter that knows one package. */
function pathWith(python: boolean): string {
  const folder = join(workFolder, python ? 'with-python' : 'without-python');
  mkdirSync(folder);
  // `which` must be supplied because the new PATH hides the system's own, whereas `command -v` is
  // built into the shell. In the fake interpreter `$2` is the statement behind `-c`, so `import
  // docx` exits with 0 and other imports with 1.
  const programs = {
    which: 'command -v "$1"',
    ...(python && { python: 'case "$2" in "import docx") exit 0;; esac; exit 1' }),
  };
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  return folder;
}

test('the interpreter and its packages only warn', async () => {
  const without = await run('preflight', [], { PATH: pathWith(false) });
  // The summary directly behind the Python line shows that no package was tried without an
  // interpreter.
  expect(without.stdout).toContain('source conversion\n[WARN] Python 3\n\n--- Summary ---\n1 warning(s)');
  expect(without.status).toBe(0);

  const withPython = await run('preflight', [], { PATH: pathWith(true) });
  expect(withPython.stdout).toContain(
    '[OK] Python 3\n[WARN] Python pkg: PyMuPDF (PDF conversion)\n[OK] Python pkg: python-docx (DOCX conversion)\n' +
      '[WARN] Python pkg: python-pptx (PPTX reading)\n\n--- Summary ---\n2 warning(s)',
  );
  expect(withPython.status).toBe(0);
});

test('a missing tool fails the check', async () => {
  const whole = await run('preflight', ['--core-only']);
  expect(whole.stdout).toContain('--- Summary ---\nAll checks passed.');
  expect(whole.status).toBe(0);

  rmSync(join(skillFolder, 'scripts/finalize_svg.cjs'));
  const broken = await run('preflight', ['--core-only']);
  expect(broken.stdout).toContain('[FAIL] Script: finalize_svg.cjs - not found');
  expect(broken.stdout).toContain('1 error(s) - these must be fixed.');
  expect(broken.status).toBe(1);
});
