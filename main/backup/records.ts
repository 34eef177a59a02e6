// The list of archives. Every change reads and writes it in one synchronous step, since deleting and importing run
// beside a backup.

import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { BackupManifest, BackupRecord, BackupType } from '#common/installation/backup';
import { membersOf } from '#common/loose';
import { getMaxBackupCount } from './backupSettings';
import { inBackupDir, safeRemove } from './folders';
import { sizeOf, textOf } from './format';

const RECORDS_FILE = 'backup-records.json';

export function isPlainName(name: unknown): name is string {
  return typeof name === 'string' && name === basename(name) && !/^\.{0,2}$|\0/.test(name);
}

type DatedManifest = Pick<BackupManifest, 'type' | 'createdAt' | 'appVersion'>;

export function recordOf(fileName: string, size: number, manifest: DatedManifest): BackupRecord {
  const { type, createdAt, appVersion } = manifest;
  return { fileName, type, size, createdAt, appVersion, format: 'v1' };
}

function readRecords(): BackupRecord[] {
  return readList().flatMap((entry) => {
    const { fileName, type, size, createdAt, appVersion, format, isFormerStore } = membersOf(entry);
    if (!isPlainName(fileName)) return [];
    return {
      fileName,
      type: textOf(type) ?? '',
      size: sizeOf(size),
      createdAt: textOf(createdAt) ?? '',
      appVersion: textOf(appVersion),
      format: textOf(format) ?? '',
      ...(isFormerStore === true && { isFormerStore }),
    };
  });
}

function readList(): unknown[] {
  const path = inBackupDir(RECORDS_FILE);
  if (!existsSync(path)) return [];
  try {
    const list: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (Array.isArray(list)) return list;
    throw new SyntaxError('Not a list');
  } catch (error) {
    if (error instanceof SyntaxError) quarantine(path, error);
    else console.error('[backup] read records.json failed:', error);
    return [];
  }
}

function quarantine(path: string, reason: Error): void {
  console.error('[backup] records.json corrupt, quarantine:', reason);
  try {
    renameSync(path, inBackupDir(`backup-records.corrupt-${Date.now()}.json`));
  } catch {
    // the next write replaces it
  }
}

function writeRecords(records: BackupRecord[]): void {
  const path = inBackupDir(RECORDS_FILE);
  const beside = `${path}.tmp`;
  const write = (to: string) => writeFileSync(to, JSON.stringify(records, null, 2), { flush: true });
  try {
    write(beside);
    try {
      renameSync(beside, path);
    } catch {
      write(path); // on Windows another program may hold it open
    }
  } finally {
    rmSync(beside, { force: true });
  }
}

/** Lists an archive of the backups folder. One that cannot be listed goes: nobody could restore or delete it. */
export async function appendRecord(record: BackupRecord): Promise<void> {
  try {
    writeRecords([...readRecords(), record]);
  } catch (error) {
    await safeRemove(inBackupDir(record.fileName));
    throw error;
  }
}

/** The records whose archive is there, the last added first. */
export function listBackups(): BackupRecord[] {
  return readRecords()
    .filter(({ fileName }) => existsSync(inBackupDir(fileName)))
    .reverse();
}

/** The only way from a name that a page sent to a path. */
export function listedPath(fileName: string): string | undefined {
  return listBackups().some((record) => record.fileName === fileName) ? inBackupDir(fileName) : undefined;
}

async function removeArchives(names: string[]): Promise<void> {
  for (const name of names) await safeRemove(inBackupDir(name)); // first, so that a full disk has room for the list
  writeRecords(readRecords().filter(({ fileName }) => !names.includes(fileName)));
}

export async function deleteBackup(fileName: string): Promise<true> {
  if (listedPath(fileName)) await removeArchives([fileName]);
  return true;
}

/**
 * Deletes the oldest archives of a type beyond the chosen number. What restores have saved takes nobody's place, and goes
 * with a backup that was made after it.
 */
export async function cleanupOldBackups(type: BackupType, made: string): Promise<void> {
  const records = readRecords();
  // The one just made always stays, also when a wrong clock has dated others after it.
  const others = records.filter((record) => record.type === type && !record.isFormerStore && record.fileName !== made);
  const excess = others.length + 1 - getMaxBackupCount();
  if (excess <= 0) return;
  others.sort((a, b) => Number(a.createdAt > b.createdAt) - Number(a.createdAt < b.createdAt));
  const going = others.slice(0, excess);
  const newest = going.at(-1)?.createdAt ?? '';
  const outdated = records.filter(({ isFormerStore, createdAt }) => isFormerStore && createdAt < newest);
  await removeArchives([...going, ...outdated].map(({ fileName }) => fileName));
}
