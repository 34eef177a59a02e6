// Brings a listed backup back. After a success the gate stays shut, and the caller restarts the application.
import { statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { BackupProgressEvent, BackupRestoreResult } from '#common/installation/backup';
import { whileOthersWait } from '#main/core/gate';
import { DATABASE_FILE } from '#main/core/installation/dataDir';
import { flushFiles } from '#main/core/migration/dataFiles';
import { makeBackup } from '../backup';
import { flushNames, inBackupDir, isLegacyDbBackup, makeRestoreDir, timestamp } from '../folders';
import { failure } from '../outcome';
import { type CancelableToken, type OnProgress, runInSlot } from '../task';
import { bringBackFiles } from './laidAside';
import { restoreLegacyDb, restoreLegacyFull } from './legacy';
import { expectDatabase } from './liveData';
import { extractV1 } from './readZip';
import { discardStaging, stagingDirOf, swapInStaged } from './swap';
import { verifyBackup } from './verify';

/** Fails only when another task holds the slot; every other problem stands in the answer. */
export function restoreFromRecord(fileName: string, onProgress: OnProgress = () => {}): Promise<BackupRestoreResult> {
  return runInSlot('restore', (token) =>
    restore(fileName, token, onProgress).then(() => ({ success: true, needsRelaunch: true }), failure),
  );
}

async function restore(fileName: string, token: CancelableToken, onProgress: OnProgress): Promise<void> {
  const { ok, error, legacy } = await verifyBackup(fileName);
  if (!ok) throw new Error(error || '备份文件不可用');
  await saveCurrentDatabase(token, onProgress);
  const path = inBackupDir(fileName);
  if (!legacy) await doRestoreV1(path, token, onProgress);
  else if (isLegacyDbBackup(fileName)) await restoreLegacyDb(path);
  else await restoreLegacyFull(path, token, onProgress);
}

/**
 * A restore goes on without this snapshot: a database that cannot be read is the very reason for many. It takes no
 * other archive's place, since the chosen number may stand in the very store that is to come back.
 */
async function saveCurrentDatabase({ ended }: CancelableToken, onProgress: OnProgress): Promise<void> {
  try {
    const packing = {
      token: { cancelled: ended, ended },
      onProgress: (event: BackupProgressEvent) => onProgress({ ...event, phase: 'snapshot' }),
    };
    await makeBackup('auto', packing, { isFormerStore: true });
  } catch (error) {
    if (!ended.aborted) console.error('[backup] pre-restore snapshot failed:', error);
  }
  ended.throwIfAborted();
}

async function doRestoreV1(path: string, token: CancelableToken, onProgress: OnProgress): Promise<void> {
  const place = { folder: makeRestoreDir(), stamp: timestamp() };
  const into = stagingDirOf(place);
  try {
    await mkdir(into);
    const { manifest, files, folders } = await extractV1(path, { into, signal: token.cancelled, onProgress });
    expectDatabase(statSync(join(into, DATABASE_FILE), { throwIfNoEntry: false })?.size);
    await flushFiles('', files);
    for (const folder of folders) await flushNames(folder);
    token.ended.throwIfAborted();
    const isFull = manifest.type === 'full';
    const exchange = async () => {
      await swapInStaged(place, isFull, onProgress);
      if (!isFull) await bringBackFiles(manifest.createdAt);
    };
    await whileOthersWait(exchange, { staysShut: true });
  } finally {
    await discardStaging(place);
  }
}
