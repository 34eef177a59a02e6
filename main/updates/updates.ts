// Keeps a packaged application up to date: finds a newer release, downloads it when asked, and hands over to its installer.
import { messageOf } from '#common/errors';
import type { UpdateCheckResult, UpdateInstallResult } from '#common/installation/updates';
import { getDesktop } from '#main/core/desktop';
import { applicationVersion } from '#main/core/installation/application';
import { pushToAllWindows } from '#main/core/windows';
import { downloadRelease, fetchRelease, type Release } from './updateFeed';
import { updateSystem } from './updateSystem';
import { isNewerVersion } from './versions';

const FIRST_CHECK_AFTER_MS = 3000;

let isFirstCheckDue = true;
let newer: Release | undefined;
let isDownloading = false;
let downloaded: string | undefined;
let isInstallAsked = false;

function reportError(error: unknown): string {
  const message = messageOf(error);
  pushToAllWindows('updater:error', message);
  return message;
}

/** Looks into the feed and tells the pages what it holds. */
async function lookForUpdate(): Promise<UpdateCheckResult> {
  const release = await fetchRelease();
  const currentVersion = applicationVersion();
  const isNewer = isNewerVersion(release.version, currentVersion);
  newer = isNewer ? release : undefined;
  const { version, releaseNotes } = release;
  if (isNewer) pushToAllWindows('updater:available', { version, releaseNotes });
  else pushToAllWindows('updater:not-available', undefined);
  return { currentVersion, latestVersion: version, isNewer };
}

/** Every page asks for it, once it listens; only the first one's asking counts. */
export function scheduleFirstCheck(): void {
  if (!isFirstCheckDue) return;
  isFirstCheckDue = false;
  setTimeout(() => lookForUpdate().catch(() => {}), FIRST_CHECK_AFTER_MS).unref(); // nobody asked, so nobody hears of a failure
}

export async function checkUpdate(): Promise<UpdateCheckResult> {
  return lookForUpdate().catch((error) => ({ error: reportError(error) }));
}

async function download(release: Release): Promise<void> {
  const total = release.file.size;
  let shown = -1;
  downloaded = await downloadRelease(release, (transferred) => {
    const percent = Math.round((transferred / total) * 100);
    if (percent === shown) return;
    shown = percent;
    pushToAllWindows('updater:progress', { percent, transferred, total });
  });
  pushToAllWindows('updater:downloaded', { manualInstall: !updateSystem().startInstaller });
}

/** Answers at once; progress, end and failure are events. */
export function startUpdateDownload(): void {
  if (isDownloading) return;
  if (!newer) {
    reportError(new Error('没有可下载的更新，请先检查更新'));
    return;
  }
  isDownloading = true;
  downloaded = undefined;
  download(newer)
    .catch(reportError)
    .finally(() => {
      isDownloading = false;
    });
}

export async function installDownloadedUpdate(): Promise<UpdateInstallResult> {
  if (!downloaded) return { error: 'no_downloaded_file' };
  if (!updateSystem().startInstaller) {
    await getDesktop().showItemInFolder(downloaded);
    return { mode: 'manual', path: downloaded };
  }
  isInstallAsked = true;
  setImmediate(() => getDesktop().quit()); // the answer leaves first
  return { mode: 'auto' };
}

/** The last quit step: what was downloaded is installed, whether the user asked for it or only quits. */
export function installAtQuit(): void {
  if (downloaded) updateSystem().startInstaller?.(downloaded, isInstallAsked);
}
