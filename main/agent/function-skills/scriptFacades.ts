// What a script sees as `fs` and `shell`. Both work synchronously, which only a process of its own may do.
import { spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { decodeOutput } from '#main/core/commandOutput';
import { replaceFileSync } from '#main/core/files';
import { commandResult, MAX_OUTPUT_BYTES, resolveTimeout, validateCommand } from '../workspace/commandRules';
import {
  realPathOf,
  resolveInWorkspace,
  resolveShellCwd,
  validateEntryPath,
  validateReadPath,
  validateRename,
  validateWritePath,
} from '../workspace/workspacePaths';

/** `written` gathers the files that have to be put on the disk: once each, at the end, however often a script appends. */
export function createFileOps(root?: string, written = new Set<string>()) {
  // A path from the script passes one of these checks, or validateRename, before a function here
  // touches the disk. They throw on refusal, so the script sees an ordinary exception. Which one
  // applies depends on whether the content is read, the content is written, or the entry itself is
  // removed.
  const readable = (path: string) => validateReadPath(path, root);
  const writable = (path: string) => validateWritePath(path, root);
  const movable = (path: string) => validateEntryPath(path, root);
  const createParent = (path: string) => fs.mkdirSync(dirname(path), { recursive: true });
  return {
    readFile: (path: string, encoding: BufferEncoding = 'utf8') => fs.readFileSync(readable(path), encoding),
    // Creates missing parent folders, then either replaces a file that exists or writes a new one.
    // The path joins the written set only after success, so a failed write is not flushed later.
    writeFile(path: string, content: string, encoding: BufferEncoding = 'utf8') {
      const target = writable(path);
      createParent(target);
      const replaced = fs.statSync(target, { throwIfNoEntry: false });
      // A file that is there stays whole when the disk fills.
      if (replaced?.isFile()) {
        // Throws when the file is write-protected. Putting a new file in its place would need
        // rights on the folder only, and so would pass over that protection.
        fs.accessSync(target, fs.constants.W_OK);
        // Works on the real path, so that a link goes on pointing to its file and does not become
        // a file itself.
        replaceFileSync(realPathOf(target), Buffer.from(content, encoding), { mode: replaced.mode });
        fs.chmodSync(target, replaced.mode); // a new file gets only the rights that the umask lets through
      } else fs.writeFileSync(target, content, encoding);
      written.add(target);
      return true;
    },
    // Adds to the file in place and, unlike writeFile, creates no folders: an append below a
    // missing folder throws.
    appendFile(path: string, content: string) {
      const target = writable(path);
      fs.appendFileSync(target, content, 'utf8');
      written.add(target);
      return true;
    },
    listDir(path: string) {
      const folder = readable(path);
      return fs.readdirSync(folder).map((name) => {
        const entry = join(folder, name);
        // A link whose target is gone has no stat of its target, so lstat describes the link
        // itself. Without this, one broken link would make the whole listing fail.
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
      // Without the force option a missing folder is an error, as a missing file is for
      // deleteFile.
      fs.rmSync(movable(path), { recursive: true });
      return true;
    },
    rename(from: string, to: string) {
      // The old name may stay in the written set from an earlier write. That does no harm, because
      // the worker skips paths that are no longer files when it flushes, and folders too.
      const { source, path } = validateRename(from, to, root);
      fs.renameSync(source, path);
      written.add(path);
      return true;
    },
    copyFile(from: string, to: string) {
      const target = writable(to);
      createParent(target);
      fs.copyFileSync(readable(from), target);
      written.add(target);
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
  // Shared by both shell functions, which differ in how much output they allow and how they report
  // failure. spawnSync does not throw when a command fails, runs out of time or prints too much;
  // it returns these as status, signal and error. With a limit of 500 ms, a command that asks for
  // 60 seconds still gets 500 ms.
  function run(command: string, { cwd, timeout }: ShellOptions, maxBuffer: number) {
    validateCommand(command);
    const { error, status, signal, stdout, stderr } = spawnSync(command, {
      shell: true,
      cwd: resolveShellCwd(cwd, root),
      timeout: Math.min(resolveTimeout(timeout), limitMs),
      maxBuffer,
      stdio: ['ignore', 'pipe', 'pipe'],
      killSignal: 'SIGKILL',
      windowsHide: true,
    });
    // The streams are null when the command could not be started.
    const textOf = (bytes: Buffer | null) => (bytes ? decodeOutput(bytes) : '');
    return { error, status, signal, stdout: textOf(stdout), stderr: textOf(stderr) };
  }
  return {
    /** Answers the output, and fails as `execSync` of Node.js does. */
    exec(command: string, options: ShellOptions = {}) {
      // One mebibyte is also the default output limit of execSync.
      const { error, ...end } = run(command, options, 1024 * 1024);
      // A command ended by a signal has the status null, not 0, and therefore counts as failed.
      if (!error && end.status === 0) return end.stdout;
      // The error carries status, signal, stdout and stderr, so a script that catches it can still
      // read the output.
      throw Object.assign(error ?? new Error(`Command failed: ${command}${end.stderr && `\n${end.stderr}`}`), end);
    },
    // Reports a failure as a value where exec throws. An error such as a timeout makes the exit
    // code null and passes its message on; only a refused command or folder still throws.
    execStructured(command: string, options: ShellOptions = {}) {
      const { error, status, stdout, stderr } = run(command, options, MAX_OUTPUT_BYTES);
      return commandResult({ exitCode: error ? null : status, stdout, stderr, failure: error?.message });
    },
  };
}
