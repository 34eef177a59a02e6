// An installation for the tests of backups, whose process can be started anew: a restore leaves the gate shut for good.
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import JSZip from 'jszip';
import { onTestFinished, vi } from 'vitest';
import type { BackupProgressEvent } from '#common/installation/backup';
import type { Desktop } from '#desktop/interface';
import { createTestWindow } from '#main/testing/window';

export type Files = Record<string, string | Uint8Array>;
export type Installation = Awaited<ReturnType<typeof startInstallation>>;

export function newFolder(): string {
  // The name holds a space and characters outside ASCII, and so does every path built on it.
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-备份 '));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export function writeFiles(folder: string, files: Files): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}

/** The texts of a folder's files, without the store and the backups. */
export function readFiles(folder: string): Files {
  // The listing gives paths relative to the folder, so the pattern drops whatever begins with
  // these names at the top, such as "trellisk.db-wal". It also lists folders, which `isFile` sorts
  // out.
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
    (path) => !/^(backups|trellisk\.db)/.test(path) && statSync(join(folder, path)).isFile(),
  );
  return Object.fromEntries(paths.map((path) => [path, readFileSync(join(folder, path), 'utf8')]));
}

/**
 * Plays one start of the process. After the reset each dynamic import loads a new copy of its
 * module, with its own gate, task slot and database; whatever a test imported earlier still
 * belongs to the start before.
 */
export async function startInstallation(dataDir = newFolder()) {
  vi.resetModules();
  process.env.TRELLISK_USER_DATA = dataDir;
  // Has to come before the database opens, as an interrupted restore may still have to move the
  // store back.
  await (await import('./restore/swap')).undoInterruptedRestore();
  const database = await import('#main/core/store/database');
  database.getDatabase();
  // Vitest runs these hooks in reverse order, so the database closes before a folder made by
  // `newFolder` is deleted.
  onTestFinished(database.closeDatabaseForGood);

  let picked: string | undefined;
  const restart = vi.fn();
  // The dialogs look at `picked` when they open, so `pick` works at any time after the start;
  // without a path they answer as cancelled.
  (await import('#main/core/desktop')).provideDesktop({
    showOpenDialog: async () => ({ canceled: !picked, filePaths: picked ? [picked] : [] }),
    showSaveDialog: async () => ({ canceled: !picked, filePath: picked }),
    restart,
  } as unknown as Desktop);
  const window = createTestWindow();
  const { backupOperations: backup } = await import('./operations');
  const { passGate, whileOthersWait, writeBehindGate } = await import('#main/core/gate');
  const backupDir = join(dataDir, 'backups');

  return {
    ...database,
    ...(await import('#main/core/store/settings')),
    passGate,
    whileOthersWait,
    writeBehindGate,
    ...(await import('./autoBackup')),
    ...(await import('./startup')),
    dataDir,
    backupDir,
    backup,
    window,
    restart,
    names: () => backup.list().map(({ fileName }) => fileName),
    /** What backups and restores have left lying about */
    leftovers: () =>
      readdirSync(backupDir, { recursive: true, encoding: 'utf8' }).filter((path) =>
        /^(\.staging.|\.restore-|restore-in)/.test(path),
      ),
    onProgress: (listener: (event: BackupProgressEvent) => void) => window.onPush('backup:progress', listener),
    events: () =>
      window.pushed.map(({ payload }) => {
        const { phase, current, total, fileName } = payload as BackupProgressEvent;
        return `${phase} ${current}/${total} ${fileName}`;
      }),
    /** The answer of the next file dialogs */
    pick(path?: string) {
      picked = path;
    },
    /** Puts a file into the backups folder as the only one in the list. */
    plant(fileName: string, content: Uint8Array | string) {
      // Overwrites the whole list. Archives already in the folder stay on the disk but are no
      // longer listed.
      const records = JSON.stringify([{ fileName, type: 'auto' }]);
      writeFiles(backupDir, { [fileName]: content, 'backup-records.json': records });
    },
    // Answers a new installation on the same folder. Go on with that one: the database of the old
    // one is closed.
    startAgain() {
      database.closeDatabaseForGood();
      return startInstallation(dataDir);
    },
  };
}

/**
 * The hashes fit `entries` as given; pass the manifest of other entries to `zipOf` to get an
 * archive whose contents do not match. `fields` come last and win, so { appVersion: '99.0.0' }
 * replaces '0.0.1'.
 */
export function manifestFor(entries: Files, fields: object = {}): string {
  const files = Object.entries(entries).map(([path, content]) => ({
    path,
    sha256: createHash('sha256').update(content).digest('hex'),
  }));
  return JSON.stringify({ formatVersion: 1, appVersion: '0.0.1', type: 'full', files, ...fields });
}

/** An archive as somebody else might write it: with the manifest last, and stored unless a level is given. */
export async function zipOf(
  entries: Files,
  manifest: string | null = manifestFor(entries),
  level = 0,
): Promise<Buffer> {
  const zip = new JSZip();
  // With null as the manifest the spread adds nothing, which gives an archive without one.
  for (const [name, content] of Object.entries({ ...entries, ...(manifest && { 'manifest.json': manifest }) })) {
    // Without this option JSZip would add an entry for each parent folder, which no manifest made
    // here lists.
    zip.file(name, content, { createFolders: false });
  }
  const compression = level ? 'DEFLATE' : 'STORE';
  return zip.generateAsync({ type: 'nodebuffer', compression, compressionOptions: { level } });
}
