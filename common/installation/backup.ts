/** "auto" is the database alone, whoever asked for it. */
export type BackupType = 'auto' | 'full';

export interface BackupRecord {
  fileName: string;
  /** A `BackupType`, or whatever an imported archive says of itself */
  type: string;
  size: number;
  /** UTC; "" when unknown */
  createdAt: string;
  appVersion?: string;
  /** "v1", or "legacy" for the old formats */
  format: string;
  /** Made by a restore, of the store that it was about to replace */
  isFormerStore?: true;
}

export interface BackupManifest {
  formatVersion: 1;
  appVersion?: string;
  type: string;
  createdAt: string;
  platform?: string;
  files: { path: string; size: number; sha256: string }[];
  totalSize: number;
}

export type BackupInterval = 'off' | 'daily' | 'weekly';

export interface BackupSettings {
  interval: BackupInterval;
  /** How many archives of each type stay */
  maxCount: number;
}

export interface BackupProgressEvent {
  phase: 'snapshot' | 'pack' | 'extract' | 'apply';
  current: number;
  total: number;
  fileName: string;
  /** The length of the file just extracted */
  bytes?: number;
}

export interface BackupCompat {
  level: 'ok' | 'warning' | 'blocked';
  reason?: string;
}

export interface BackupVerifyResult {
  ok: boolean;
  error?: string;
  /** An old format, of which nothing can be checked */
  legacy?: true;
  manifest?: BackupManifest;
  compat?: BackupCompat;
}

export interface BackupOutcome {
  success: boolean;
  error?: string;
}

export interface BackupRestoreResult extends BackupOutcome {
  needsRelaunch?: true;
}

export interface BackupExportResult extends BackupOutcome {
  exportedPath?: string;
}

/** The `error` of an outcome whose file dialog was closed without a choice: no text for the user. */
export const DIALOG_CANCELLED = 'cancelled';
