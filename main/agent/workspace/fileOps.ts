// The tool `file_ops`: what a model can do with files.

import {
  access,
  appendFile,
  chmod,
  constants,
  copyFile,
  lstat,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  unlink,
  writeFile,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { messageOf } from '#common/errors';
import { entryOf } from '#common/loose';
import { decodeText, type EncodedText, readText } from '#common/textEncoding';
import { replaceFileBy } from '#main/core/files';
import { timeLimit } from '#main/core/timeLimit';
import { resolveTimeout } from './commandRules';
import { matchesGlob } from './glob';
import { encodeReplacement, encodeText, fitInto, isDocument, ONLY_TEXT, readTextFile, sizeOf } from './textFiles';
import {
  namesFolder,
  placeIn,
  realPathOf,
  validateEntryPath,
  validateReadPath,
  validateRename,
  validateWritePath,
} from './workspacePaths';

/**
 * Counts lines over all levels of the tree, not per folder.
 */
const MAX_TREE_LINES = 500;
/** Larger JSON takes too long to be read in one go. */
const MAX_JSON_BYTES = 1024 * 1024;
/**
 * Entries examined at the same time, so that a huge folder does not start thousands of lookups at
 * once.
 */
const LOOK_AT_ONCE = 64;

/**
 * Comes from a model, so the unknown fields may hold anything. Which fields matter depends on the
 * action; the actions check what they cannot do without.
 */
export interface FileOpsArgs {
  action?: unknown;
  path?: string;
  content?: unknown;
  dest?: string;
  pattern?: string;
  data?: unknown;
  extension?: string;
}

/**
 * What listDir learns about one name. Folders have size 0, and a link is described by its target
 * where there is one.
 */
interface Entry {
  name: string;
  isDirectory: boolean;
  size: number;
  mtime: Date;
}

/**
 * What an action gets besides its arguments: path checks bound to the root of this call, which
 * return the path to use or throw, and the signal that ends the work.
 */
interface Context {
  readable(path?: string): string;
  writable(path?: string): string;
  /**
   * Judges the entry itself and not what a link leads to, so that a link out of the workspace can
   * be deleted.
   */
  movable(path?: string): string;
  /**
   * Checks both ends together, because the final path depends on the source: a target folder gets
   * its name added.
   */
  renamable(path: string | undefined, dest: string): { source: string; path: string };
  signal: AbortSignal;
}

/** A link that leads nowhere is an entry like any other, so that it can be seen and deleted. */
async function look(path: string) {
  // Rejects only if both calls fail, which means the name is gone or out of reach.
  return stat(path).catch(() => lstat(path));
}

async function listDir(folder: string, { signal }: Context): Promise<Entry[]> {
  const names = await readdir(folder);
  const entries: Entry[] = [];
  for (let start = 0; start < names.length; start += LOOK_AT_ONCE) {
    // An abort takes effect between batches; up to 64 lookups already started still finish.
    signal.throwIfAborted();
    const batch = names.slice(start, start + LOOK_AT_ONCE).map(async (name): Promise<Entry | undefined> => {
      const found = await look(join(folder, name)).catch(() => undefined); // gone since it was listed
      if (!found) return undefined;
      const isDirectory = found.isDirectory();
      return { name, isDirectory, size: isDirectory ? 0 : found.size, mtime: found.mtime };
    });
    // Promise.all keeps the order of its input, so entries stay in the order of readdir.
    for (const entry of await Promise.all(batch)) if (entry) entries.push(entry);
  }
  return entries;
}

/** A file that is there stays whole when the disk fills. Not stopped by an abort, which may come a moment too late. */
async function putFile(path: string, write: (beside: string) => Promise<void>) {
  const target = realPathOf(path);
  // Undefined stands for a new file, which needs neither the check of permissions nor an old mode.
  const replaced = await stat(target).catch(() => undefined);
  if (replaced?.isDirectory()) throw new Error(`EISDIR: ${path} is a directory`);
  if (replaced) await access(target, constants.W_OK); // a rename would not ask whether it is write-protected
  // Creates missing parents, so out/a.md can be written into an empty workspace.
  await mkdir(dirname(target), { recursive: true });
  await replaceFileBy(target, async (beside) => {
    await write(beside);
    // The file beside is a new one with default permissions; without this a script would stop
    // being executable after an edit.
    if (replaced) await chmod(beside, replaced.mode);
  });
}

/** An empty text where there is none yet, or none that can be read. */
async function readWritable(path: string): Promise<EncodedText> {
  if (await isDocument(path)) throw new Error(ONLY_TEXT);
  // For a new file the empty text gives encodeReplacement no former encoding or breaks to hold on
  // to.
  return readTextFile(path).catch(() => readText(new Uint8Array()));
}

async function writeText(path: string, text: string) {
  const { bytes, kept } = encodeReplacement(path, await readWritable(path), text);
  await putFile(path, (beside) => writeFile(beside, bytes));
  const hint = `文件保持了原来的 ${kept}。仅在用户要求时改变：先写入新文件，再用 copy 覆盖原文件`;
  // Spreading a missing value adds no key, so the hint appears only if something was kept.
  return { success: true, path, ...(kept && { hint }) };
}

async function appendText(path: string, text: string) {
  const there = await readWritable(path);
  // Adds to the file in place, without the detour of putFile, and so creates no parent folder. The
  // text first takes on the line breaks, then the encoding of what is there.
  await appendFile(path, encodeText(fitInto(there, text), there.encoding), { flush: true });
}

/** Files of the same name come from many folders. The source itself may stand there under another spelling. */
async function expectNoOther(path: string, source: string) {
  // Uses lstat so that even a link to nowhere counts as taken.
  const there = await lstat(path, { bigint: true }).catch(() => undefined);
  if (!there || there.isDirectory()) return;
  const { dev, ino } = await lstat(source, { bigint: true }); // Windows has numbers that lose their end otherwise
  // Lets a file be renamed to itself, or to another letter case on a disk that ignores case.
  if (there.dev === dev && there.ino === ino) return;
  throw new Error(`目标已存在，没有覆盖：${path}。请换一个名称，或者先删除它`);
}

async function drawTree(folder: string, prefix: string, lines: string[], context: Context): Promise<void> {
  // The prefix is empty only for the folder that was asked for: if that cannot be read, the action
  // fails. A subfolder that cannot be read is drawn without children.
  const names = await readdir(folder).catch((error) => (prefix ? [] : Promise.reject(error)));
  for (const [index, name] of names.entries()) {
    // All levels share one array, so once it is full the outer calls stop here too.
    if (lines.length >= MAX_TREE_LINES) return;
    context.signal.throwIfAborted();
    const isLast = index === names.length - 1;
    const path = join(folder, name);
    // Because lstat does not follow links, a linked folder is drawn as a plain entry, and a link
    // to a parent cannot cause endless recursion.
    const found = await lstat(path).catch(() => undefined); // gone, or under a name that is no UTF-8
    if (!found) continue;
    lines.push(`${prefix}${isLast ? '└── ' : '├── '}${name}${found.isDirectory() ? '' : ` (${found.size}B)`}`);
    // Below a last entry the children are indented by spaces, otherwise by a bar that connects to
    // the next sibling. A last folder sub with a file of 3 bytes gives └── sub, then four spaces
    // and └── note.txt (3B).
    if (found.isDirectory()) await drawTree(path, `${prefix}${isLast ? '    ' : '│   '}`, lines, context);
  }
}

type Action = (args: FileOpsArgs, context: Context) => Promise<Record<string, unknown>>;

/**
 * Keys are the names that a model sends as action. With satisfies each entry is checked as an
 * Action while the exact keys remain known for FileAction.
 */
const actions = {
  async read(args, { readable }) {
    const path = readable(args.path);
    const { text: content, size, isCut } = await readTextFile(path);
    if (!isCut) return { content, path };
    return { content, truncated: true, size, hint: '只能读取文件的前 4MB，其余部分请用 run_command 读取', path };
  },
  async write(args, { writable }) {
    return writeText(writable(args.path), textToWrite(args));
  },
  async append(args, { writable }) {
    const path = writable(args.path);
    await appendText(path, textToWrite(args));
    return { success: true, path };
  },
  async list(args, context) {
    const path = context.readable(args.path);
    const entries = await listDir(path, context);
    return { entries: entries.map(({ name, isDirectory, size }) => ({ name, isDirectory, size })), path };
  },
  async mkdir(args, { writable }) {
    const path = writable(args.path);
    // With recursive, a folder that already exists is no error.
    await mkdir(path, { recursive: true });
    return { success: true, path };
  },
  async exists(args, { readable }) {
    const path = readable(args.path);
    // Follows links, so a link to nowhere does not exist here although list shows it.
    const exists = await stat(path).then(
      () => true,
      () => false,
    );
    return { exists, path };
  },
  async stat(args, { readable }) {
    const path = readable(args.path);
    const found = await stat(path);
    return {
      size: found.size,
      isDirectory: found.isDirectory(),
      isFile: found.isFile(),
      mtime: found.mtime.toISOString(),
      path,
    };
  },
  async delete(args, { movable }) {
    // Other actions, such as list and tree, take a missing path as the workspace itself. Here that
    // would aim at the whole workspace.
    if (!args.path) return { error: '缺少 path 参数' };
    const path = movable(args.path);
    // A link to a folder is no directory for lstat, so it is unlinked and its target stays
    // untouched.
    if ((await lstat(path)).isDirectory()) await rm(path, { recursive: true });
    else await unlink(path);
    return { success: true, path };
  },
  async copy(args, { readable, writable }) {
    if (!args.dest) return { error: '缺少 dest 参数' };
    const source = readable(args.path);
    const path = writable(placeIn(args.dest, source));
    // With a folder as target the user never named the file that would be lost. A target without a
    // slash names it, so replacing it is intended.
    if (namesFolder(args.dest)) await expectNoOther(path, source);
    // Copies bytes as they are, without fitting encoding or line breaks to the replaced file.
    await putFile(path, (beside) => copyFile(source, beside));
    return { success: true, path };
  },
  async rename(args, { renamable }) {
    if (!args.dest) return { error: '缺少 dest 参数' };
    const { source, path } = renamable(args.path, args.dest);
    // Unlike copy, this check applies with or without a slash, since rename would replace a file
    // without asking.
    await expectNoOther(path, source);
    // Without the slash a missing parent folder stays missing, and rename fails with ENOENT.
    if (namesFolder(args.dest)) await mkdir(dirname(path), { recursive: true });
    await rename(source, path);
    return { success: true, path };
  },
  async glob(args, context) {
    const path = context.readable(args.path);
    // Compares names directly in this folder and does not descend. An empty pattern counts as a
    // star.
    const entries = (await listDir(path, context)).filter(({ name }) => matchesGlob(args.pattern || '*', name));
    const matches = entries.map(({ name, size, isDirectory }) => ({ name, path: join(path, name), size, isDirectory }));
    return { matches, count: matches.length, path };
  },
  async read_json(args, { readable, signal }) {
    const path = readable(args.path);
    // Asks for the size first, so that an oversized file is never loaded.
    if ((await sizeOf(path)) > MAX_JSON_BYTES) return { error: 'JSON 文件超过 1MB，请用 run_command 取出需要的部分' };
    return { data: JSON.parse(decodeText(await readFile(path, { signal }))), path };
  },
  async write_json(args, { writable }) {
    // Only undefined is missing; null is valid JSON and gets written.
    if (args.data === undefined) return { error: '缺少 data 参数' };
    return writeText(writable(args.path), textToWrite(args));
  },
  async find_latest(args, context) {
    const path = context.readable(args.path);
    // Each name ends with the empty string, so without an extension all files qualify.
    const extension = args.extension ?? '';
    const all = (await listDir(path, context))
      .filter(({ name, isDirectory }) => !isDirectory && name.endsWith(extension))
      .sort((a, b) => b.mtime.getTime() - a.mtime.getTime())
      .map(({ name, size, mtime }) => ({ name, path: join(path, name), size, mtime: mtime.toISOString() }));
    if (all.length === 0) return { found: false, message: `No matching files in ${path}`, path };
    return { found: true, file: all[0], all, path };
  },
  async tree(args, context) {
    const path = context.readable(args.path);
    const lines: string[] = [];
    await drawTree(path, '', lines, context);
    return { tree: lines.join('\n'), count: lines.length, truncated: lines.length >= MAX_TREE_LINES, path };
  },
} satisfies Record<string, Action>;

export type FileAction = keyof typeof actions;

/** The text that a writing action puts into its file. */
export function textToWrite({ action, content, data }: FileOpsArgs): string {
  // The preview calls this too, so what the user consents to comes from the same value as what is
  // written.
  const value = action === 'write_json' ? data : (content ?? '');
  // A string is written as it is, except for write_json, where it becomes a quoted JSON string.
  // Other content, such as an object, is stored as indented JSON.
  if (action !== 'write_json' && typeof value === 'string') return value;
  // JSON.stringify returns undefined for undefined or a function; the file then gets an empty
  // text.
  return JSON.stringify(value, null, 2) ?? '';
}

interface FileOpsOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** Every failure is a result that the model can read; only an abort rejects. */
export async function runFileOps(
  args: FileOpsArgs,
  root?: string,
  options: FileOpsOptions = {},
): Promise<Record<string, unknown>> {
  // Kept apart from the time limit, as the catch below has to tell which of the two ended the
  // work.
  const { signal } = options;
  const timeoutMs = resolveTimeout(options.timeoutMs);
  const limit = timeLimit(timeoutMs);
  const name = String(args.action);
  // Inherited names such as toString find no entry and end as an unknown action.
  const run = entryOf(actions, name);
  if (!run) return { error: `未知操作: ${name}` };
  try {
    // The await keeps a rejected action inside this try; returning the bare promise would pass its
    // failure to the caller.
    return await run(args, {
      readable: (path) => validateReadPath(path, root),
      writable: (path) => validateWritePath(path, root),
      movable: (path) => validateEntryPath(path, root),
      renamable: (path, dest) => validateRename(path, dest, root),
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
  } catch (error) {
    // Comes first so that an abort by the caller rejects even if the time has run out as well.
    signal?.throwIfAborted();
    // The error caught after a timeout is whatever the abort caused, so it is replaced by a text
    // that gives the limit.
    if (limit.aborted) return { error: `执行超时 (${timeoutMs}ms)` };
    return { error: messageOf(error) };
  }
}
