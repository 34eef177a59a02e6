import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';

const CONVERTERS = join(__dirname, 'source_to_md');

const PYTHON = process.platform === 'win32' ? 'python' : 'python3';

/** Runs a program and prints what it says; throws what it gives as its reason when it fails. */
function runTool(program: string, ...args: string[]): void {
  const { status, stdout, stderr } = spawnSync(program, args, {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'pipe'],
    maxBuffer: Number.POSITIVE_INFINITY,
    windowsHide: true,
  });
  const output = stdout?.trim();
  if (status !== 0) throw new Error(stderr?.trim() || output || 'tool execution failed');
  if (output) console.log(output);
}

/** Converts a file with the outside script that knows its kind. */
export function convertFile(script: string, file: string, markdownPath: string): void {
  runTool(PYTHON, join(CONVERTERS, script), file, '-o', markdownPath);
}

export function convertWebPage(address: string, markdownPath: string): void {
  // the converter knows an address by its scheme in lower case
  const typed = address.replace(/^https?:/i, (scheme) => scheme.toLowerCase());
  const tool = join(CONVERTERS, 'web_to_md.cjs');
  if (existsSync(tool)) runTool(process.execPath, tool, typed, '-o', markdownPath);
  else runTool(PYTHON, join(CONVERTERS, 'web_to_md.py'), typed, '-o', markdownPath);
}
