export interface UpdateAvailableEvent {
  version: string;
  /** As the feed gives them */
  releaseNotes?: string | { version: string; note: string }[];
}

export interface UpdateProgressEvent {
  /** A whole number */
  percent: number;
  transferred: number;
  total: number;
}

export interface UpdateDownloadedEvent {
  /** The user puts the downloaded file in place. */
  manualInstall: boolean;
}

export interface UpdateCheckResult {
  currentVersion?: string;
  /** What the feed offers, newer or not. Nothing where none was looked into. */
  latestVersion?: string;
  isNewer?: boolean;
  error?: string;
}

export type UpdateInstallResult = { mode: 'auto' } | { mode: 'manual'; path: string } | { error: 'no_downloaded_file' };
