import { type ExecFileOptions, execFile } from 'node:child_process';
import { accessSync, constants, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterAll, beforeAll, type TestContext } from 'vitest';
import { fromBufferPromise } from 'yauzl';
import { buildTools } from '../build.mjs';

interface Outcome {
  status: number;
  stdout: string;
  stderr: string;
}

/** Starts a program and waits for it without blocking, so that a test's own server can answer it. */
export function runProgram(file: string, args: string[], options: ExecFileOptions = {}): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const child = execFile(
      file,
      args,
      { ...options, encoding: 'utf8', maxBuffer: 2 ** 28 },
      (error, stdout, stderr) => {
        if (error && child.exitCode === null) reject(error);
        else resolve({ status: child.exitCode ?? 0, stdout, stderr });
      },
    );
  });
}

/**
 * Gives the calling test file an empty folder to work in and, beside it, a skill folder with freshly built tools,
 * as they lie after the skill was copied to another place.
 */
export function useSkill() {
  const folder = mkdtempSync(join(tmpdir(), 'deckwright-'));
  const skillFolder = join(folder, 'skill');
  const workFolder = join(folder, 'work');
  mkdirSync(workFolder);
  beforeAll(() => buildTools(skillFolder));
  afterAll(() => rmSync(folder, { recursive: true, force: true }));
  return {
    skillFolder,
    workFolder,
    /** Writes files of the work folder, each given by its path there, with the folders that they need. */
    writeFiles(files: Record<string, string | Uint8Array>) {
      for (const [name, content] of Object.entries(files)) {
        const path = join(workFolder, name);
        mkdirSync(dirname(path), { recursive: true });
        writeFileSync(path, content);
      }
    },
    /** Runs a tool in the work folder, with changed variables where `env` names some. */
    run: (tool: string, args: string[], env?: NodeJS.ProcessEnv) =>
      runProgram(process.execPath, [join(skillFolder, 'scripts', `${tool}.cjs`), ...args], {
        cwd: workFolder,
        env: { ...process.env, ...env },
      }),
  };
}

/** The path of the first of some programs that is installed. */
export function findProgram(...names: string[]): string | undefined {
  const paths = names.flatMap((name) => (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name)));
  return paths.find((path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Skips the running test when a program is missing outside CI, naming the Debian package that brings it. */
export function needProgram(context: TestContext, program: string, debianPackage: string): void {
  context.skip(!findProgram(program) && !process.env.CI, `needs the Debian package ${debianPackage}`);
}

/** The entries of a ZIP archive in their order. */
export async function readZip(archive: Buffer) {
  const zip = await fromBufferPromise(archive, { lazyEntries: true });
  const entries: { name: string; data: Buffer; isDeflated: boolean }[] = [];
  for await (const entry of zip.eachEntry()) {
    const data = await buffer(await zip.openReadStreamPromise(entry));
    entries.push({ name: entry.fileName, data, isDeflated: entry.compressionMethod === 8 });
  }
  return entries;
}
