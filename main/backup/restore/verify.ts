// Whether an archive can be restored, as far as its manifest tells. Its files are checked while they are extracted.

import { messageOf } from '#common/errors';
import type { BackupCompat, BackupManifest, BackupVerifyResult } from '#common/installation/backup';
import { compareVersions } from '#common/numbers';
import { applicationVersion } from '#main/core/installation/application';
import { isLegacyBackup, isV1Backup } from '../folders';
import { listedPath } from '../records';
import { readManifestV1 } from './readZip';

/** The three numbers with which a version begins */
const parseSemver = (version: string) => /^v?(\d+\.\d+\.\d+)/.exec(version.trim())?.[1] ?? '0.0.0';

/**
 * The version is judged before the platform, and the first finding is the whole answer: an older
 * backup from another platform is told only about its age. Only `blocked` stops a restore or an
 * import; a `warning` lets both go on.
 */
export function checkCompat({ appVersion, platform }: Pick<BackupManifest, 'appVersion' | 'platform'>): BackupCompat {
  // A manifest without a version counts as 0.0.0, and so as older than any real release.
  const [theirs, ours] = [appVersion || '0.0.0', applicationVersion()];
  // Suffixes fall away before comparing: "v1.4.0-beta.2" and "1.4.0" both become 1.4.0 and give
  // order 0.
  const order = compareVersions(parseSemver(theirs), parseSemver(ours));
  if (order > 0) {
    const reason = `备份来自更新版本 v${theirs}，当前应用 v${ours}。请先升级应用再恢复，否则可能触发数据库 schema 不兼容。`;
    return { level: 'blocked', reason };
  }
  if (order < 0) {
    return { level: 'warning', reason: `备份来自旧版本 v${theirs}（当前 v${ours}）。恢复后将自动升级数据库结构。` };
  }
  if (platform && platform !== process.platform) {
    const reason = `备份创建于 ${platform}，当前是 ${process.platform}。如果数据中包含绝对路径可能需要手动调整。`;
    return { level: 'warning', reason };
  }
  return { level: 'ok' };
}

/** Never fails: every problem stands in the answer. */
export async function verifyBackup(fileName: string): Promise<BackupVerifyResult> {
  try {
    const path = listedPath(fileName);
    if (!path) return { ok: false, error: '备份文件不存在' };
    // Decided by the name alone, without opening the file, so the answer has neither manifest nor
    // compat. `restore` picks its path by this flag.
    if (isLegacyBackup(fileName)) return { ok: true, legacy: true };
    if (!isV1Backup(fileName)) return { ok: false, error: '未知的备份文件格式' };
    const manifest = await readManifestV1(path);
    const compat = checkCompat(manifest);
    // The reason is repeated as `error`, since that is the text `restore` throws.
    if (compat.level === 'blocked') return { ok: false, manifest, compat, error: compat.reason };
    return { ok: true, manifest, compat };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}
