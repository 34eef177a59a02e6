// Archives that leave the backups folder as a copy, or come into it as one.
import { existsSync } from 'node:fs';
import { realpath, rename, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { copyWhole, flushFiles } from '#main/core/migration/dataFiles';
import { getStagingDir, inBackupDir, isV1Backup, safeRemove, timestamp } from './folders';
import { appendRecord, listedPath, recordOf } from './records';
import { readManifestV1 } from './restore/readZip';
import { checkCompat } from './restore/verify';

const failAs = (what: string) => (error: Error) => {
  throw new Error(`${what}: ${error.message}`, { cause: error });
};

/** Done when the copy would outlast a pulled stick. */
async function copySafely(source: string, target: string): Promise<void> {
  await copyWhole(await realpath(source), target); // of a link, the archive and not the link
  await flushFiles(dirname(target), [basename(target)]);
}

export async function exportBackupTo(fileName: string, destination: string): Promise<void> {
  const source = listedPath(fileName);
  if (!source) throw new Error('源文件不存在');
  await copySafely(source, destination);
}

/** Copies an archive in and lists it; answers its name in the list. */
export async function importBackup(path: string): Promise<string> {
  if (!existsSync(path)) throw new Error('所选文件不存在');
  if (!isV1Backup(path)) throw new Error('仅支持 .zip 备份文件');
  const manifest = await readManifestV1(path).catch(failAs('备份文件无效'));
  const { level, reason } = checkCompat(manifest);
  if (level === 'blocked') throw new Error(reason);

  const base = [...basename(path).slice(0, -'.zip'.length)].slice(0, 50).join(''); // a name has 255 bytes
  const fileName = `imported-${base}-${timestamp()}.zip`;
  await copyIn(path, fileName).catch(failAs('复制备份文件失败'));
  const { size } = await stat(inBackupDir(fileName));
  await appendRecord(recordOf(fileName, size, manifest));
  return fileName;
}

async function copyIn(path: string, fileName: string): Promise<void> {
  const staged = join(getStagingDir(), fileName);
  try {
    await copySafely(path, staged);
    await rename(staged, inBackupDir(fileName));
  } finally {
    await safeRemove(staged);
  }
}
