/*
 * Runs real scripts through executeSkillSandbox, each in its own process, and checks what comes
 * back: values, error messages, and the state of the disk afterwards. The failure cases show that
 * a script which throws, hangs, exits or uses up its memory costs no more than its own process,
 * since the test process goes on to the next case. Most share one temporary workspace, and the
 * first test expects it to be empty when it starts.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { executeSkillSandbox } from './scriptRunner';

const workspace = mkdtempSync(join(tmpdir(), 'trellisk-script-'));
afterAll(() => rmSync(workspace, { recursive: true, force: true }));

test('a script gets its arguments, files and commands, and its value comes back as it is', async () => {
  // Infinity comes back as itself only because the processes exchange structured data; JSON would
  // turn it into null. The 36 is the length of a UUID in text form.
  const script = `
    fs.writeFile('deep/note.txt', args.text);
    const { stdout, ok } = shell.execStructured('cat deep/note.txt');
    return { stdout, ok, names: fs.listDir('.').map(({ name }) => name), root: fs.wsResolve('.'),
      plain: shell.exec('node -p 1+1'), large: Infinity, id: crypto.randomUUID().length, none: undefined };`;
  expect(await executeSkillSandbox(script, { text: '你好' }, workspace)).toEqual({
    success: true,
    result: {
      stdout: '你好',
      ok: true,
      names: ['deep'],
      root: workspace,
      plain: '2\n',
      large: Infinity,
      id: 36,
      none: undefined,
    },
    duration: expect.any(Number),
  });
  // A method cannot cross between processes, so the worker falls back to a JSON copy, which leaves
  // it out and keeps the rest.
  expect(await executeSkillSandbox('return { keep: 1, drop() {} }', {})).toMatchObject({ result: { keep: 1 } });
});

// Some rows depend on how the end is noticed. "Throws later" waits on a promise that never
// settles, so only the handler for uncaught exceptions can answer. For the long command, the
// parent's timer and the command's own timeout both run out at about 500 ms, and either may win,
// hence two patterns. A script that exits by itself sends no answer, so the message is made from
// the exit code.
test.each([
  { why: 'does not compile', script: 'return (', error: /Unexpected token/ },
  { why: 'throws', script: 'throw new Error("no luck")', error: /^no luck$/ },
  { why: 'throws later', script: 'setTimeout(() => { throw "late" }); await new Promise(() => {})', error: /^late$/ },
  { why: 'writes outside', script: 'fs.writeFile("../x", "")', error: /^Write denied/ },
  { why: 'runs a refused command', script: 'shell.execStructured("shutdown")', error: /^Blocked dangerous command/ },
  {
    why: 'runs a command that fails',
    script: 'shell.exec("echo 不行 >&2; exit 2")',
    error: /^Command failed: .*\n不行/,
  },
  { why: 'never ends', script: 'for (;;) {}', limit: 500, error: /^执行超时 \(500ms\)$/ },
  { why: 'waits for a long command', script: 'shell.exec("sleep 60")', limit: 500, error: /^执行超时|ETIMEDOUT/ },
  { why: 'ends its own process', script: 'process.exit(7)', error: /退出码 7/ },
])('a script that $why fails alone', async ({ script, limit, error }) => {
  const { success, error: message } = await executeSkillSandbox(script, {}, workspace, limit);
  expect(success).toBe(false);
  expect(message).toMatch(error);
});

// Needs Linux for prlimit. The first write has 3 bytes and fits the limit of 100; the second has
// 200 and breaks off.
test.runIf(process.platform === 'linux')('a write that breaks off leaves the old file whole', async () => {
  const folder = mkdtempSync(join(workspace, 'full-'));
  // A limit on the size of files ends a write halfway, as a full disk does.
  const script = `
    fs.writeFile('a.txt', 'old');
    shell.exec('prlimit --fsize=100 --pid ' + process.pid);
    fs.writeFile('a.txt', 'x'.repeat(200));`;
  expect((await executeSkillSandbox(script, {}, folder)).error).toMatch(/^EFBIG/);
  // The folder must hold a.txt alone, which also shows that no half-written helper file stays
  // behind.
  expect([readdirSync(folder), readFileSync(join(folder, 'a.txt'), 'utf8')]).toEqual([['a.txt'], 'old']);
});

test('of a result that would hold up everybody only the beginning comes back', async () => {
  // As JSON the list has more than six million characters. It is cut to 1,048,576 of them, so what
  // arrives is a text and no longer a complete list.
  const { result } = await executeSkillSandbox('return Array.from({ length: 500_000 }, (_, id) => ({ id }))', {});
  expect(result).toMatch(/^\[\{"id":0\},/);
  expect(result).toHaveLength(1024 * 1024);
});

test('a script that eats all memory fails alone', async () => {
  // The process dies at its heap limit before it can answer, so the runner supplies the message.
  const script = 'const kept = []; for (;;) kept.push(new Array(1e6).fill(kept.length));';
  expect(await executeSkillSandbox(script, {})).toMatchObject({
    success: false,
    error: expect.stringContaining('脚本进程意外结束'),
  });
});

test('an abort ends a script at once', async () => {
  const stop = new AbortController();
  const running = executeSkillSandbox('for (;;) {}', {}, workspace, undefined, stop.signal);
  // The call has already started the process and registered its listener when it returns the
  // promise, so this abort reaches a running script and not the check at the start.
  stop.abort(new Error('stopped'));
  await expect(running).rejects.toThrow('stopped');
});
