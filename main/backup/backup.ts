// Makes an archive: a snapshot of the store, the hashes of all files, then the ZIP file, which gets its name last.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { crc32 } from 'node:zlib';
import { messageOf } from '#common/errors';
import type { BackupManifest, BackupRecord, BackupType } from '#common/installation/backup';
import { inBatches } from '#main/core/batches';
import { applicationVersion, workerFile } from '#main/core/installation/application';
import { DATABASE_FILE, getDataDir } from '#main/core/installation/dataDir';
import { snapshotDatabase, tellsOfDamage } from '#main/core/store/database';
import { FILES_AT_ONCE, readChunks } from './chunks';
import { type CollectedFile, collectDataFiles, leaveOutGone } from './collect';
import { flushNames, getBackupDir, getStagingDir, inBackupDir, safeRemove, timestamp } from './folders';
import { contentsOf } from './format';
import { appendRecord, cleanupOldBackups, recordOf } from './records';
import { type CancelableToken, type OnProgress, runInSlot } from './task';
import { type HashedFile, writeZip } from './writeZip';

export function backupDatabase(onProgress?: OnProgress): Promise<BackupRecord> {
  return backUp('auto', onProgress);
}

export function backupFull(onProgress?: OnProgress): Promise<BackupRecord> {
  return backUp('full', onProgress);
}

function backUp(type: BackupType, onProgress: OnProgress = () => {}): Promise<BackupRecord> {
  return runInSlot('backup', async (token) => {
    const record = await makeBackup(type, { token, onProgress });
    await flushNames(getBackupDir()); // the new archive is safe before an old one goes
    await cleanupOldBackups(type, record.fileName).catch((error) => console.error('[backup] cleanup failed:', error));
    return record;
  });
}

interface Packing {
  token: CancelableToken;
  onProgress: OnProgress;
}

/** Packs and lists. The caller holds the slot. */
export async function makeBackup(
  type: BackupType,
  packing: Packing,
  mark?: Pick<BackupRecord, 'isFormerStore'>,
): Promise<BackupRecord> {
  const record = { ...(await packV1(type, packing)), ...mark };
  await appendRecord(record);
  return record;
}

async function packV1(type: BackupType, packing: Packing): Promise<BackupRecord> {
  const { token, onProgress } = packing;
  const stamp = timestamp();
  const fileName = `backup-${type === 'full' ? 'full' : 'db'}-${stamp}.zip`;
  const partial = join(getStagingDir(), `${fileName}.partial`);
  const snapshot = join(getStagingDir(), `_snapshot-${stamp}.db`);
  try {
    await takeSnapshot(snapshot, packing);
    const files = await hashFiles(await filesAround(snapshot, type, token.cancelled), packing);
    const manifest = manifestOf(type, files);
    token.cancelled.throwIfAborted(); // the last time: from here on the archive is completed
    await writeZip({ path: partial, manifest, files }, token.ended, onProgress);
    const { size } = await stat(partial);
    await rename(partial, inBackupDir(fileName));
    return recordOf(fileName, size, manifest);
  } finally {
    await Promise.all(
      [partial, ...['', '-journal', '-wal', '-shm'].map((ending) => snapshot + ending)].map(safeRemove),
    );
  }
}

async function takeSnapshot(path: string, { token, onProgress }: Packing): Promise<void> {
  token.cancelled.throwIfAborted();
  onProgress({ phase: 'snapshot', current: 0, total: 1, fileName: DATABASE_FILE });
  await snapshotDatabase(path, token.cancelled);
  await checkDatabase(path);
  onProgress({ phase: 'snapshot', current: 1, total: 1, fileName: DATABASE_FILE });
}

/** A damaged store can be copied like any other, but nobody could restore it, and sound archives would give way to it. */
async function checkDatabase(path: string): Promise<void> {
  try {
    await once(new Worker(workerFile('checkDatabase'), { workerData: path }), 'exit');
  } catch (error) {
    const detail = messageOf(error);
    if (!tellsOfDamage(error)) throw new Error(`无法检查数据库，没有生成备份：${detail}`, { cause: error });
    throw new Error(`数据库已损坏，没有生成备份。较早的备份都还保留着，可以从中恢复。（${detail}）`, { cause: error });
  }
}

/** The files to pack, with the snapshot in the place of the live database. */
async function filesAround(snapshot: string, type: BackupType, signal: AbortSignal): Promise<CollectedFile[]> {
  const files = await collectDataFiles(getDataDir(), type, signal);
  signal.throwIfAborted();
  const database = files.find(({ relPath }) => relPath === DATABASE_FILE);
  if (!database) throw new Error('数据库文件不存在');
  database.absPath = snapshot;
  return files;
}

async function hashFiles(files: CollectedFile[], { token, onProgress }: Packing): Promise<HashedFile[]> {
  const hashed: HashedFile[] = [];
  for await (const batch of inBatches(files, FILES_AT_ONCE)) {
    const hashing = batch.map(async (file, index) => {
      token.cancelled.throwIfAborted();
      onProgress({ phase: 'pack', current: hashed.length + index, total: files.length, fileName: file.relPath });
      return hashFile(file, token.cancelled).catch(leaveOutGone(file));
    });
    await Promise.allSettled(hashing); // none may still hold the snapshot open when a failure removes it
    hashed.push(...(await Promise.all(hashing)).filter((file) => file !== undefined));
  }
  return hashed;
}

async function hashFile(file: CollectedFile, signal: AbortSignal): Promise<HashedFile> {
  const stats = await stat(file.absPath);
  const hash = createHash('sha256');
  let [size, checksum] = [0, 0];
  for await (const chunk of readChunks(file.absPath, stats.size)) {
    signal.throwIfAborted();
    hash.update(chunk);
    checksum = crc32(chunk, checksum);
    size += chunk.length;
  }
  const isExecutable = (stats.mode & 0o100) !== 0;
  return { ...file, size, sha256: hash.digest('hex'), crc32: checksum, modified: stats.mtime, isExecutable };
}

function manifestOf(type: BackupType, files: HashedFile[]): BackupManifest {
  return {
    formatVersion: 1,
    appVersion: applicationVersion(),
    type,
    createdAt: new Date().toISOString(),
    platform: process.platform,
    ...contentsOf(files),
  };
}
