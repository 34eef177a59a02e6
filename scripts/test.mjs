// Sets up, then runs types, lint, unit tests and the tests in the real window; ends with one line for all runs.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

function run(tool, args) {
  return new Promise((resolve) => {
    const child = spawn(process.execPath, [join(root, 'node_modules', tool), ...args], { cwd: root });
    let output = '';
    child.stdout.on('data', (data) => {
      output += data;
    });
    child.stderr.on('data', (data) => {
      output += data;
    });
    child.on('close', (status) => resolve({ ok: status === 0, output }));
  });
}

function runTests() {
  const vitest = join(root, 'node_modules/vitest/vitest.mjs');
  const report = join(root, 'build/tests.json');
  rmSync(report, { force: true });
  const args = ['run', '--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  return new Promise((resolve) => {
    const child = spawn(process.execPath, [vitest, ...args], { cwd: root, stdio: 'inherit' });
    child.on('close', (status) => {
      const counts = existsSync(report) ? JSON.parse(readFileSync(report, 'utf8')) : {};
      const failed = counts.numFailedTests ?? 0;
      resolve({
        passed: counts.numPassedTests ?? 0,
        failed: status !== 0 && failed === 0 ? 1 : failed,
        skipped: (counts.numPendingTests ?? 0) + (counts.numTodoTests ?? 0),
      });
    });
  });
}

setUp({ tests: true });
const { build } = await import('./build.mjs');
await build();

const checks = await Promise.all([
  run('vue-tsc/bin/vue-tsc.js', ['-b']).then((result) => ({ name: 'types', ...result })),
  run('@biomejs/biome/bin/biome', ['check', '--error-on-warnings']).then((result) => ({ name: 'lint', ...result })),
]);
for (const { name, ok, output } of checks) console.log(ok ? `${name}: ok` : `${name}: failed\n${output}`);

const tests = await runTests();
const failed = tests.failed + checks.filter((check) => !check.ok).length;
console.log(`${tests.passed} passed, ${failed} failed${tests.skipped ? `, ${tests.skipped} skipped` : ''}`);
process.exitCode = failed ? 1 : 0;
