// The two formats of earlier versions, which are still read: a copy of the database, and one zlib stream of files.
// Both are written straight into the data directory, so all that can be checked is checked before.

import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, stat } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { createInflate } from 'node:zlib';
import { messageOf } from '#common/errors';
import { membersOf } from '#common/loose';
import { replaceFile } from '#main/core/files';
import { whileOthersWait } from '#main/core/gate';
import { DATABASE_FILE, getDataDir } from '#main/core/installation/dataDir';
import { copyDatabase } from '#main/core/migration/dataFiles';
import { getDatabasePath } from '#main/core/store/database';
import { readChunks } from '../chunks';
import { getStagingDir, safeRemove, timestamp } from '../folders';
import { pathFault, textOf } from '../format';
import type { CancelableToken, OnProgress } from '../task';
import { exchangeStore, expectDatabase, isPreserved } from './liveData';
import { createPlaces } from './names';

const SQLITE_HEADER = 'SQLite format 3\0';
/** The manifest's length stands before it, in so many bytes. */
const LENGTH_BYTES = 4;

const damaged = (how: string) => new Error(`备份文件损坏：${how}`);
/** A path stands there with the separator of the system that wrote it. */
const withSlashes = (path: string) => path.replaceAll('\\', '/');

function replaceLiveData(write: () => Promise<void>): Promise<void> {
  return whileOthersWait(() => exchangeStore(write), { staysShut: true });
}

export async function restoreLegacyDb(path: string): Promise<void> {
  // SQLite itself would take an empty file for a new database.
  const header = await buffer(readChunks(path, SQLITE_HEADER.length));
  if (header.toString('latin1') !== SQLITE_HEADER) throw damaged('不是有效的数据库');
  await replaceLiveData(() => copyDatabase(path, getDatabasePath())); // opens the copy before it takes its place
}

export async function restoreLegacyFull(
  path: string,
  { ended }: CancelableToken,
  onProgress: OnProgress,
): Promise<void> {
  const inflated = join(getStagingDir(), `_legacy-${timestamp()}`); // on the disk, since it may be larger than memory
  try {
    await pipeline(createReadStream(path), createInflate(), createWriteStream(inflated));
    const entries = await readEntries(inflated);
    ended.throwIfAborted();
    await replaceLiveData(async () => {
      for (const [index, entry] of entries.entries()) {
        await writeEntry(inflated, entry);
        onProgress({ phase: 'apply', current: index + 1, total: entries.length, fileName: entry.path });
      }
    });
  } finally {
    await safeRemove(inflated);
  }
}

interface PackedEntry {
  path: string;
  /** Where it goes, relative to the data directory */
  place: string;
  start: number;
  size: number;
}

async function readEntries(inflated: string): Promise<PackedEntry[]> {
  const { size: end } = await stat(inflated);
  if (end < LENGTH_BYTES) throw damaged('archive 太短');
  const length = (await buffer(readChunks(inflated, LENGTH_BYTES))).readUInt32LE();
  let offset = LENGTH_BYTES + length;
  if (!length || offset > end) throw damaged('manifest 长度非法');

  const placeOf = createPlaces();
  const entries = parseList(await buffer(readChunks(inflated, length, LENGTH_BYTES))).map((value) => {
    const entry = membersOf(value);
    const path = textOf(entry.path) ?? '';
    if (pathFault(withSlashes(path), getDataDir())) throw damaged(`非法路径 ${path}`);
    const [start, size] = [offset, Number.isInteger(entry.size) ? Number(entry.size) : -1];
    offset += size;
    if (size < 0 || offset > end) throw damaged(`${path} 数据越界`);
    return { path, place: placeOf(withSlashes(path)), start, size };
  });
  expectDatabase(entries.find(({ place }) => place === DATABASE_FILE)?.size);
  return entries;
}

function parseList(json: Buffer): unknown[] {
  let list: unknown;
  try {
    list = JSON.parse(json.toString());
  } catch (error) {
    throw damaged(`manifest 解析失败 ${messageOf(error)}`);
  }
  if (!Array.isArray(list)) throw damaged('manifest 非数组');
  return list;
}

async function writeEntry(inflated: string, { place, start, size }: PackedEntry): Promise<void> {
  const target = resolve(getDataDir(), place);
  const [root = ''] = relative(getDataDir(), target).split(sep);
  if (isPreserved(root)) return;
  await mkdir(dirname(target), { recursive: true });
  await replaceFile(target, readChunks(inflated, size, start));
}
