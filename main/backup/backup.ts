// Makes an archive: a snapshot of the store, the hashes of all files, then the ZIP file, which gets its name last.
import { once } from 'node:events';
import { rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { messageOf } from '#common/errors';
import type { BackupRecord, BackupType } from '#common/installation/backup';
import { applicationVersion, workerFile } from '#main/core/installation/application';
import { DATABASE_FILE, getDataDir } from '#main/core/installation/dataDir';
import { snapshotDatabase, tellsOfDamage } from '#main/core/store/database';
import { collectDataFiles } from './collect';
import { flushNames, getBackupDir, getStagingDir, inBackupDir, safeRemove, timestamp } from './folders';
import { appendRecord, cleanupOldBackups, recordOf } from './records';
import { type CancelableToken, type OnProgress, runInSlot } from './task';
import { hashFiles, type ManifestHead, writeZip } from './writeZip';

/**
 * Recorded as "auto" whoever asks for it, while the archive's name says "db".
 */
export function backupDatabase(onProgress?: OnProgress): Promise<BackupRecord> {
  return backUp('auto', onProgress);
}

export function backupFull(onProgress?: OnProgress): Promise<BackupRecord> {
  return backUp('full', onProgress);
}

/**
 * Holds the slot through the pruning too, so no second task starts while old archives go.
 */
function backUp(type: BackupType, onProgress: OnProgress = () => {}): Promise<BackupRecord> {
  return runInSlot('backup', async (token) => {
    const record = await makeBackup(type, { token, onProgress });
    await flushNames(getBackupDir()); // the new archive is safe before an old one goes
    // A failure here is only logged, since the new archive is already complete and listed.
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
  // Listed only after packing has succeeded, so a failed backup leaves no record. The mark is
  // spread last and wins over the record's own fields.
  const record = { ...(await packV1(type, packing)), ...mark };
  await appendRecord(record);
  return record;
}

/**
 * Builds everything in the staging folder under one timestamp; the backup folder sees the archive
 * only when it is whole.
 */
async function packV1(type: BackupType, packing: Packing): Promise<BackupRecord> {
  const { token, onProgress } = packing;
  const stamp = timestamp();
  const fileName = `backup-${type === 'full' ? 'full' : 'db'}-${stamp}.zip`;
  const partial = join(getStagingDir(), `${fileName}.partial`);
  const snapshot = join(getStagingDir(), `_snapshot-${stamp}.db`);
  try {
    await takeSnapshot(snapshot, packing);
    const dataDir = getDataDir();
    const relPaths = await collectDataFiles(dataDir, type, token.cancelled);
    // Catches a cancel that came during the listing, before any hashing begins.
    token.cancelled.throwIfAborted();
    if (!relPaths.includes(DATABASE_FILE)) throw new Error('数据库文件不存在');
    const files = { dataDir, snapshot, relPaths };
    const hashed = await hashFiles(files, token.cancelled, onProgress); // the last step that hears a cancel
    // Manifest and record are made from this same head, so they agree on type and time.
    const head = headOfManifest(type);
    // Listens to "ended" instead of "cancelled": a user's cancel no longer stops the writing, but
    // a move of the files still does.
    await writeZip({ path: partial, head, hashed }, files, token.ended, onProgress);
    const { size } = await stat(partial);
    await rename(partial, inBackupDir(fileName));
    return recordOf(fileName, size, head);
  } finally {
    // Runs after success as well: the snapshot is packed by then, and the partial file has been
    // renamed away. The endings are those of the files SQLite may put beside a database.
    await Promise.all(
      [partial, ...['', '-journal', '-wal', '-shm'].map((ending) => snapshot + ending)].map(safeRemove),
    );
  }
}

async function takeSnapshot(path: string, { token, onProgress }: Packing): Promise<void> {
  token.cancelled.throwIfAborted();
  onProgress({ phase: 'snapshot', current: 0, total: 1, fileName: DATABASE_FILE });
  await snapshotDatabase(path, token.cancelled);
  // Checks the copy, since that is what gets packed, and reports 1/1 only once it has passed.
  await checkDatabase(path);
  onProgress({ phase: 'snapshot', current: 1, total: 1, fileName: DATABASE_FILE });
}

/** A damaged store can be copied like any other, but nobody could restore it, and sound archives would give way to it. */
async function checkDatabase(path: string): Promise<void> {
  try {
    // An error thrown in the thread makes this wait reject, and a plain exit ends it. No cancel
    // reaches the thread, so it runs to its end.
    await once(new Worker(workerFile('checkDatabase'), { workerData: path }), 'exit');
  } catch (error) {
    const detail = messageOf(error);
    // Both cases fail the backup, but only an error that tells of damage may call the database
    // damaged. A worker file that cannot be found, for example, lands here.
    if (!tellsOfDamage(error)) throw new Error(`无法检查数据库，没有生成备份：${detail}`, { cause: error });
    throw new Error(`数据库已损坏，没有生成备份。较早的备份都还保留着，可以从中恢复。（${detail}）`, { cause: error });
  }
}

function headOfManifest(type: BackupType): ManifestHead {
  return {
    formatVersion: 1,
    appVersion: applicationVersion(),
    type,
    createdAt: new Date().toISOString(),
    platform: process.platform,
  };
}
