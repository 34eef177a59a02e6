// The directory that holds everything the application stores, and the small file that says which one it is.

import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { messageOf } from '#common/errors';
import type { DataDirResult } from '#common/installation/dataDir';
import { isRecord } from '#common/loose';
import type { AskingWindow } from '#common/protocol/operations';
import { getDesktop } from '../desktop';
import { besidePath, isSameTime, replaceFileSync } from '../files';
import { isRootDir, isUnsafeDataDir } from '../paths';
import { DEVICE_ID_FILE } from '../secrets';
import { getUserDataDir, PRIVATE_FOLDER } from './userData';

const CONFIG_FILE = 'data-path.json';
export const DATA_DIR_MARKER = '.trellisk-data';
export const DATABASE_FILE = 'trellisk.db';
const DAMAGED_PREFIX = 'trellisk-damaged-';

/** What belongs to the installation and not to the data, although both may share one folder. */
export const INSTALLATION_FILES = [CONFIG_FILE, DEVICE_ID_FILE];

/** The name that a damaged database gets. It ends like any other, so that SQLite finds its log beside it. */
export function damagedDatabaseName(): string {
  return `${DAMAGED_PREFIX}${new Date().toISOString().replace(/[:.]/g, '-')}.db`;
}

/** Whether this is a damaged database, or its log: nothing but the user removes them. */
export function isDamagedDatabase(name: string): boolean {
  return name.startsWith(DAMAGED_PREFIX);
}

/** The folders in which the services keep their files. */
export const DATA_FOLDERS = [
  'workspaces',
  'images',
  'gallery-uploads',
  'matting',
  'canvas',
  'videos',
  'tmp',
  'creative-template-uploads',
  'skills',
  'backups',
];

interface DataDirConfig {
  dataDir?: string;
  /** The directory used before the last change, while its files may still be taken over. */
  oldDataDir?: string;
  /**
   * Directories whose data give way to those that come: they have moved on, or the application made them by itself. Each
   * with the time of its database, since whoever has worked there later has data of their own; 0 stands for any time.
   */
  outdatedDirs?: Record<string, number>;
  /** Whether the old directory's database has come over, so that deleting that directory loses none. */
  tookDatabase?: boolean;
  /** Whether the old directory's files have come over. It is still named, since the user may want it deleted. */
  hasMoved?: boolean;
  /** Directories whose files were still waiting when the directory changed again. Their turn comes after the old one. */
  earlierDirs?: string[];
}

let current: string | undefined;
let missing: string | undefined;
let startedFirst: boolean | undefined;

function configPath(): string {
  return join(getUserDataDir(), CONFIG_FILE);
}

/** Fails when the file is there but cannot be understood: that must never pass for "no directory chosen". */
export function readDataDirConfig(): DataDirConfig {
  const path = configPath();
  try {
    const config: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (isRecord(config)) return withOutdatedDirs(config);
    throw new Error('不是有效的配置');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw new Error(`无法读取数据目录配置 ${path}：${messageOf(error)}`, { cause: error });
  }
}

/** Earlier versions named one such directory, and none while a finished move was still noted. */
function withOutdatedDirs({ freshDatabase, ...config }: DataDirConfig & { freshDatabase?: string }): DataDirConfig {
  const dirs = config.tookDatabase ? [config.dataDir, config.oldDataDir] : [freshDatabase];
  return { outdatedDirs: Object.fromEntries(dirs.flatMap((dir) => (dir ? [[dir, 0]] : []))), ...config };
}

export function writeDataDirConfig(config: DataDirConfig): void {
  mkdirSync(getUserDataDir(), PRIVATE_FOLDER);
  replaceFileSync(configPath(), JSON.stringify(config, null, 2));
}

/** Notes that a directory's data give way: as they are now or, with 0, whatever is done there later too. */
export function noteOutdated(dir: string, time = databaseTime(dir)): void {
  const config = readDataDirConfig();
  writeDataDirConfig({ ...config, outdatedDirs: { ...config.outdatedDirs, [dir]: time } });
}

function isOutdated(dir: string, { outdatedDirs = {} }: DataDirConfig): boolean {
  const { [dir]: noted = -1 } = outdatedDirs;
  const now = databaseTime(dir); // a drive may have rounded it, but never up
  return noted === 0 || (now <= noted && isSameTime(noted, now));
}

function databaseTime(dir: string): number {
  return statSync(join(dir, DATABASE_FILE), { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/** The directory in use, the same for the life of the process. */
export function getDataDir(): string {
  if (current) return current;
  const config = readDataDirConfig();
  const { dataDir } = config;
  const isThere = !dataDir || statSync(dataDir, { throwIfNoEntry: false })?.isDirectory();
  current = dataDir && isThere ? dataDir : getUserDataDir();
  if (!isThere) missing = dataDir;
  mkdirSync(current, PRIVATE_FOLDER);
  // Unless data of their own lie here, what the user does until the other directory is back gives way to that.
  if (missing && (isOutdated(current, config) || !databaseTime(current))) noteOutdated(current, 0);
  return current;
}

/**
 * Whether this installation had neither a configuration nor data when the process first asked. It stays so until the
 * directory chosen then is in use: whoever closes the window before the restart must not work in the one they left.
 */
export function isFirstLaunch(): boolean {
  const traces = [CONFIG_FILE, DATA_DIR_MARKER, DATABASE_FILE];
  startedFirst ??= !traces.some((name) => existsSync(join(getUserDataDir(), name)));
  return startedFirst && !(existsSync(configPath()) && isDataDirActivated());
}

/** The configured directory, where this start did not find it. */
export function missingDirectory(): string | undefined {
  return missing;
}

/**
 * Called before a start makes a database in the directory in use; answers whether another one should be there. While
 * another directory's files may still be taken over, what begins empty here must not count as the user's own. Otherwise
 * one was there if backups are; and a chosen directory that has lost its marker is the empty place of a drive that is
 * away.
 */
export function noteFreshDatabase(): boolean {
  if (isFirstLaunch()) return false;
  const config = readDataDirConfig();
  const dir = getDataDir();
  if (config.oldDataDir && config.dataDir === dir && config.oldDataDir !== dir) {
    noteOutdated(dir, 0);
    return false;
  }
  return existsSync(join(dir, 'backups')) || (config.dataDir === dir && !existsSync(join(dir, DATA_DIR_MARKER)));
}

/** Whether the configured directory is the one in use. */
export function isDataDirActivated(): boolean {
  const { dataDir } = readDataDirConfig();
  return !dataDir || dataDir === getDataDir();
}

/** Sets the first directory; an empty one means the default. */
export function initDataDir(dir: string): DataDirResult {
  return chooseDataDir(dir || getUserDataDir(), { leavesData: !isFirstLaunch() });
}

export function setDataDir(dir: string): DataDirResult {
  return chooseDataDir(dir, { leavesData: true });
}

function chooseDataDir(dir: string, { leavesData }: { leavesData: boolean }): DataDirResult {
  const { unsafe, reason } = isUnsafeDataDir(dir);
  if (unsafe) return { ok: false, reason };
  const chosen = resolve(dir);
  try {
    mkdirSync(chosen, PRIVATE_FOLDER);
    tryWriting(chosen);
  } catch (error) {
    return { ok: false, reason: `无法创建数据目录：${messageOf(error)}` };
  }
  writeDataDirConfig({ ...leaveDirInUse(readDataDirConfig(), chosen, leavesData), dataDir: chosen });
  writeMarker(chosen);
  return { ok: true, needsRelaunch: !isDataDirActivated() };
}

/** Only writing tells: asking for the right overlooks the access lists of Windows. */
function tryWriting(dir: string): void {
  const probe = besidePath(join(dir, DATA_DIR_MARKER));
  writeFileSync(probe, '');
  rmSync(probe);
}

function leaveDirInUse(config: DataDirConfig, chosen: string, leavesData: boolean): DataDirConfig {
  const inUse = getDataDir();
  if (!leavesData) return { outdatedDirs: inUse === chosen ? {} : { [inUse]: 0 } }; // should the user ever come back to it
  if (inUse === chosen || isRootDir(inUse)) return config;
  const { oldDataDir, tookDatabase, hasMoved, earlierDirs = [], outdatedDirs = {}, ...rest } = config;
  const waiting = oldDataDir && inUse in outdatedDirs ? [oldDataDir, ...earlierDirs] : [];
  // Without the missing directory, what had moved on to it is the newest that there is.
  const outdated = missing ? {} : { ...outdatedDirs };
  if (!isOutdated(chosen, config)) delete outdated[chosen];
  return {
    ...rest,
    oldDataDir: inUse,
    earlierDirs: waiting.filter((dir) => dir !== chosen && dir !== inUse),
    outdatedDirs: outdated,
  };
}

/** Forgets the directory used before; its files stay where they are. One that was still waiting takes its place. */
export function clearOldDataDir(): void {
  const { oldDataDir, tookDatabase, hasMoved, earlierDirs = [], ...rest } = readDataDirConfig();
  const [next, ...later] = earlierDirs;
  writeDataDirConfig({ ...rest, oldDataDir: next, earlierDirs: later });
}

/** Records that the old directory's database has come over. The one in use is the user's now, unless others still wait. */
export function noteDatabaseTaken(): void {
  const { dataDir = '', oldDataDir = '', earlierDirs = [], ...rest } = readDataDirConfig();
  const outdatedDirs = { ...rest.outdatedDirs, [oldDataDir]: databaseTime(oldDataDir) };
  if (!earlierDirs.length) delete outdatedDirs[dataDir];
  writeDataDirConfig({ ...rest, dataDir, oldDataDir, earlierDirs, outdatedDirs, tookDatabase: true });
}

/** Records that the application has used a directory. */
export function writeMarker(dir: string): void {
  try {
    const content = JSON.stringify({ createdAt: new Date().toISOString() }, null, 2);
    writeFileSync(join(dir, DATA_DIR_MARKER), content, { flag: 'wx' });
  } catch {
    // it is there already, or the directory will complain when it is used
  }
}

export async function pickDataDir(window: AskingWindow): Promise<string | null> {
  const reply = await getDesktop().showOpenDialog(window, {
    title: '选择数据存储目录',
    defaultPath: getDataDir(),
    properties: ['openDirectory', 'createDirectory'],
  });
  return (!reply.canceled && reply.filePaths[0]) || null;
}
