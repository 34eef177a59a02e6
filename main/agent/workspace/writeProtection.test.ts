/*
 * Runs three ways of writing against a read-only file: each must fail and leave the old text. Once
 * the file is writable, each must replace the text without changing the mode. All writers share
 * one workspace and one source file, and each test writes to a file named after its case.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createFileOps } from '../function-skills/scriptFacades';
import { runFileOps } from './fileOps';

// Nothing is protected from root, so this file's own process gives that up, and with it root's temporary folder.
const isRoot = process.getuid?.() === 0;
// Comes before the folder is made, so that the folder belongs to the user who writes in it.
if (isRoot) process.setuid?.('nobody');
const workspace = mkdtempSync(join(isRoot ? '/tmp' : tmpdir(), 'trellisk-protected-'));
afterAll(() => rmSync(workspace, { recursive: true, force: true }));
writeFileSync(join(workspace, 'source'), 'new');

/**
 * Turns a returned error into a rejection, so that one expectation fits all writers.
 */
async function callTool(...args: Parameters<typeof runFileOps>) {
  const { error } = await runFileOps(...args);
  if (error) throw new Error(String(error));
}

const writers: Record<string, (path: string) => Promise<unknown>> = {
  'the write of a model': (path) => callTool({ action: 'write', path, content: 'new' }, workspace),
  'the copy of a model': (dest) => callTool({ action: 'copy', path: 'source', dest }, workspace),
  'the write of a script': async (path) => createFileOps(workspace).writeFile(path, 'new'),
};

test.each(Object.entries(writers))('%s heeds the rights of a file, and keeps them', async (name, write) => {
  const path = join(workspace, name);
  writeFileSync(path, 'old', { mode: 0o444 });
  await expect(write(name)).rejects.toThrow(/EACCES|EPERM/);
  expect(readFileSync(path, 'utf8')).toBe('old');

  // Unlike a mode given at creation, chmod is not cut by the umask: under 022 a file made anew
  // would show 0o644, not 0o666.
  chmodSync(path, 0o666);
  await write(name);
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['new', 0o666]);
});
