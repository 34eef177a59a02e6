// What a script sees as `fs` and `shell`. Both work synchronously, which only a process of its own may do.
import { execSync, spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { commandResult, MAX_OUTPUT_BYTES, resolveTimeout, validateCommand } from '../workspace/commandRules';
import {
  resolveInWorkspace,
  resolveShellCwd,
  validateEntryPath,
  validateReadPath,
  validateWritePath,
} from '../workspace/workspacePaths';

export function createFileOps(root?: string) {
  const readable = (path: string) => validateReadPath(path, root);
  const writable = (path: string) => validateWritePath(path, root);
  const movable = (path: string) => validateEntryPath(path, root);
  const createParent = (path: string) => fs.mkdirSync(dirname(path), { recursive: true });
  return {
    readFile: (path: string, encoding: BufferEncoding = 'utf8') => fs.readFileSync(readable(path), encoding),
    writeFile(path: string, content: string, encoding: BufferEncoding = 'utf8') {
      const target = writable(path);
      createParent(target);
      fs.writeFileSync(target, content, encoding);
      return true;
    },
    appendFile(path: string, content: string) {
      fs.appendFileSync(writable(path), content, 'utf8');
      return true;
    },
    listDir(path: string) {
      const folder = readable(path);
      return fs.readdirSync(folder).map((name) => {
        const entry = join(folder, name);
        const found = fs.statSync(entry, { throwIfNoEntry: false }) ?? fs.lstatSync(entry);
        return { name, isDirectory: found.isDirectory(), size: found.isDirectory() ? 0 : found.size };
      });
    },
    mkdir(path: string) {
      fs.mkdirSync(writable(path), { recursive: true });
      return true;
    },
    exists: (path: string) => fs.existsSync(readable(path)),
    stat(path: string) {
      const found = fs.statSync(readable(path));
      return {
        size: found.size,
        isDirectory: found.isDirectory(),
        isFile: found.isFile(),
        mtime: found.mtime.toISOString(),
      };
    },
    deleteFile(path: string) {
      fs.unlinkSync(movable(path));
      return true;
    },
    deleteDir(path: string) {
      fs.rmSync(movable(path), { recursive: true });
      return true;
    },
    rename(from: string, to: string) {
      fs.renameSync(movable(from), movable(to));
      return true;
    },
    copyFile(from: string, to: string) {
      const target = writable(to);
      createParent(target);
      fs.copyFileSync(readable(from), target);
      return true;
    },
    join,
    resolve,
    basename,
    dirname,
    extname,
    wsResolve: (path: string) => resolveInWorkspace(path, root),
  };
}

interface ShellOptions {
  cwd?: string;
  timeout?: number;
}

/** No command outlasts the limit, whatever it asks for. Children it leaves behind end with the script. */
export function createShellOps(root: string | undefined, limitMs: number) {
  const optionsFor = ({ cwd, timeout }: ShellOptions) => ({
    cwd: resolveShellCwd(cwd, root),
    timeout: Math.min(resolveTimeout(timeout), limitMs),
    encoding: 'utf8' as const,
    stdio: ['ignore', 'pipe', 'pipe'] as ['ignore', 'pipe', 'pipe'],
    killSignal: 'SIGKILL' as const,
    windowsHide: true,
  });
  return {
    exec(command: string, options: ShellOptions = {}) {
      validateCommand(command);
      return execSync(command, { ...optionsFor(options), maxBuffer: 1024 * 1024 });
    },
    execStructured(command: string, options: ShellOptions = {}) {
      validateCommand(command);
      const end = spawnSync(command, { ...optionsFor(options), shell: true, maxBuffer: MAX_OUTPUT_BYTES });
      return commandResult({
        exitCode: end.error ? null : end.status,
        stdout: end.stdout ?? '',
        stderr: end.stderr ?? '',
        failure: end.error?.message,
      });
    },
  };
}
