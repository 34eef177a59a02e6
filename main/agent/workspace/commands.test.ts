import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readOutputs } from '#main/testing/processes';
import { holdTimers } from '#main/testing/timers';
import { onlyLooks, validateCommand } from './commandRules';
import { runCommand } from './commands';

test('dangerous commands are refused, their harmless neighbours are not', async () => {
  for (const command of ['rm -rf /tmp/x', 'RM  --recursive \\x', 'shutdown /s', 'net user', 'format c:', 'reg add x'])
    expect(() => validateCommand(command)).toThrow(`Blocked dangerous command: ${command}`);
  for (const command of ['rm -r ./build', 'npm run format', 'netstat']) validateCommand(command);
  expect(await runCommand({ command: 'shutdown' })).toEqual({
    exit_code: 1,
    stdout: '',
    stderr: 'Blocked dangerous command: shutdown',
    ok: false,
  });
});

test('a command only looks where nothing else runs beside it, and no file is behind it', () => {
  const looks = ['ls', ' DIR /b C:\\x\n', 'cat a b', 'type a', "grep -E 'a|b' x", 'rg "a\\";b" x', 'findstr "a & b" x'];
  const others = ['cp a b', 'lsof', 'cat a > b', 'grep a x | sh', 'ls && cp a b', 'ls &', 'ls; cp a b', 'ls\ncp a b'];
  others.push('ls "$(cp a b)"', 'ls `cp a b`', 'rg \\" x; cp a "b"', "grep don't x; cp a b");
  expect([...looks, ...others].filter(onlyLooks)).toEqual(looks);
});

test('a model gets the beginning of the output and the reason of a failure', async () => {
  const print = (length: number, code: number) =>
    `node -e "process.stdout.write('x'.repeat(${length})); console.error('e'); process.exitCode = ${code}"`;
  const fine = await runCommand({ command: print(20_000, 0) });
  expect(fine).toEqual({ exit_code: 0, stdout: 'x'.repeat(10_000), stderr: '', ok: true });
  const failed = await runCommand({ command: print(20_000, 2) });
  expect(failed).toEqual({ exit_code: 2, stdout: 'x'.repeat(8000), stderr: 'e\n', ok: false });

  expect(await runCommand({ command: 'pwd', cwd: 'missing' }, tmpdir())).toMatchObject({
    exit_code: 1,
    stderr: expect.stringContaining('missing'),
  });

  holdTimers();
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-commands-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const late = runCommand({ command: 'printf e >&2; echo > begun; sleep 50', timeout: 1500 }, folder);
  await expect.poll(() => readdirSync(folder)).toEqual(['begun']);
  await readOutputs();
  vi.advanceTimersByTime(1500);
  expect(await late).toMatchObject({ exit_code: 1, stderr: 'e\nCommand timed out after 1500ms' });
});
