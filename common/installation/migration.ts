export interface MigrationCheck {
  needed: boolean;
  oldDir: string;
  newDir: string;
  fileCount: number;
  /** So many files that copying them takes a while. */
  tooMany: boolean;
  /** The first of the paths that exist in both directories. */
  conflicts: string[];
  conflictCount: number;
}

export type ConflictStrategy = 'keep-existing' | 'overwrite';

export interface MigrationProgress {
  /** Number of the file just handled, from 1. */
  current: number;
  total: number;
  fileName: string;
}

export interface MigrationResult {
  success: boolean;
  copied: number;
  skipped: number;
  error?: string;
}
