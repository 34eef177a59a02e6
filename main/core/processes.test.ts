import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { isAlive, readOutputs } from '#main/testing/processes';
import { holdTimers } from '#main/testing/timers';
import { killProgram, runCommandLine, startProgram, terminateProgram } from './processes';

const folder = mkdtempSync(join(tmpdir(), 'trellisk-processes-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
const limits = { cwd: folder, timeoutMs: 600_000, maxOutputBytes: 1000 };

/** A command whose child writes down its own id and then outlasts every test. */
const withChild = (name: string) => `sh -c 'echo $$ > ${name}; exec sleep 60'; echo never`;

async function childOf(name: string): Promise<number> {
  const readId = () => Number(readFileSync(join(folder, name), 'utf8'));
  await expect.poll(readId).toBeGreaterThan(0);
  return readId();
}

test('a command gets an empty input and finds the running Node.js', async () => {
  const command = 'cat; node -p "process.versions.node"; echo complaint >&2; exit 3';
  expect(await runCommandLine(command, limits)).toEqual({
    exitCode: 3,
    stdout: `${process.versions.node}\n`,
    stderr: 'complaint\n',
    failure: undefined,
  });
});

test('a command past its time or its output ends with its children', async () => {
  holdTimers();
  const late = runCommandLine(`echo begun; ${withChild('late')}`, { ...limits, timeoutMs: 300 });
  const child = await childOf('late');
  await readOutputs();
  vi.advanceTimersByTime(300);
  expect(await late).toMatchObject({
    exitCode: null,
    stdout: 'begun\n',
    failure: 'Command timed out after 300ms',
  });
  await expect.poll(() => isAlive(child)).toBe(false);

  const flood = await runCommandLine('yes', limits);
  expect(flood).toMatchObject({ exitCode: null, failure: 'Command output exceeded 1000 bytes' });
  expect(flood.stdout).toHaveLength(1000);
});

test('an abort ends a command with its children before the call rejects', async () => {
  const stop = new AbortController();
  const running = runCommandLine(withChild('stopped'), { ...limits, signal: stop.signal });
  const child = await childOf('stopped');
  stop.abort(new Error('no longer needed'));
  await expect(running).rejects.toThrow('no longer needed');
  await expect.poll(() => isAlive(child)).toBe(false);
});

test('children end although the program itself has already gone', async () => {
  for (const [name, end] of Object.entries({ killed: killProgram, terminated: terminateProgram })) {
    const program = startProgram('sh', ['-c', `(${withChild(name)}) &`], { cwd: folder, stdio: 'ignore' });
    const child = await childOf(name);
    await expect.poll(() => program.exitCode).toBe(0);
    expect(isAlive(child)).toBe(true);
    end(program);
    await expect.poll(() => isAlive(child)).toBe(false);
  }
});
