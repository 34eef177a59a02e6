// Full backups and their way back beside zip and unzip, for each kind of library, and a start that has a backup to make.
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { promisify } from 'node:util';
import Database from 'better-sqlite3';
import { startTestCloud } from '#cloud-standin/testing';
import { backupFull } from '#main/backup/backup';
import { inBackupDir } from '#main/backup/folders';
import { STORED_TYPES } from '#main/backup/format';
import { deleteBackup } from '#main/backup/records';
import { extractV1 } from '#main/backup/restore/readZip';
import { flushFiles } from '#main/core/migration/dataFiles';
import { closeDatabase, getDatabase, getDatabasePath } from '#main/core/store/database';
import { median, useTemporaryStore } from '../tools';
import { compare, installation } from './start';

const MB = 1 << 20;
const ROUNDS = 3;
/**
 * The promise rejects when the program is missing or exits with an error, so a failed zip or unzip
 * cannot pass for a fast one.
 */
const run = promisify(execFile);

/**
 * Each word is two Chinese characters, from U+4E00 U+5000 up to U+8893 U+5BB7, and takes 6 bytes
 * in UTF-8.
 */
const WORDS = Array.from({ length: 3000 }, (_, index) => String.fromCodePoint(0x4e00 + index * 5, 0x5000 + index));
/**
 * The cube favours the front of the list: half the draws fall below 0.5 ** 3 = 0.125, hence among
 * the first 375 of the 3000 words. Such repetition lets the text be compressed, which evenly
 * random bytes would not allow.
 */
const prose = (words: number) =>
  Array.from({ length: words }, () => WORDS[Math.floor(Math.random() ** 3 * WORDS.length)]).join('');

function fillFolder(
  path: string,
  count: number,
  makeFile: (index: number) => [name: string, content: string | Buffer],
) {
  mkdirSync(path, { recursive: true });
  for (let index = 0; index < count; index++) {
    const [name, content] = makeFile(index);
    writeFileSync(join(path, name), content);
  }
}

/** What people's data directories mostly consist of. Each is there alone, beside an empty store. */
const LIBRARIES = {
  'photos and videos, 1.5 GB': (dataDir: string) => {
    // Sizes go round 1, 2 and 3 MB, so 450 pictures come to 900 MB, and the five videos add 600
    // MB. Random bytes cannot be made smaller, much like real photos and videos.
    fillFolder(join(dataDir, 'images'), 450, (index) => [`照片 ${index}.jpg`, randomBytes((1 + (index % 3)) * MB)]);
    fillFolder(join(dataDir, 'videos'), 5, (index) => [`${index}.mp4`, randomBytes(120 * MB)]);
  },
  '20,000 small files': (dataDir: string) => {
    for (let folder = 0; folder < 100; folder++) {
      // The texts run from 0 to 995 words, or 0 to 5970 bytes, so each folder also has an empty
      // file.
      fillFolder(join(dataDir, 'workspaces', `${folder}`), 200, (index) => [`笔记${index}.md`, prose(index * 5)]);
    }
  },
  'a store of 200 MB': () => {
    const store = getDatabase();
    store.exec('CREATE TABLE filling (content TEXT)');
    const insert = store.prepare('INSERT INTO filling VALUES (?)');
    // 3500 rows of 10,000 words at 6 bytes make about 200 MB. A single transaction spares a commit
    // for each row.
    store.transaction(() => {
      for (let index = 0; index < 3500; index++) insert.run(prose(10_000));
    })();
    closeDatabase();
    getDatabase();
  },
};
type Library = keyof typeof LIBRARIES;

/** How long some work takes, how long it blocks the loop at most, and by how many MB the process grows meanwhile. */
async function watch<T>(work: () => Promise<T>) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  const before = process.memoryUsage.rss();
  // Starts at the value before the work, so the growth is never below 0.
  let highest = before;
  const sampler = setInterval(() => {
    highest = Math.max(highest, process.memoryUsage.rss());
  }, 20);
  delay.enable();
  const start = performance.now();
  const result = await work();
  const time = performance.now() - start;
  delay.disable();
  clearInterval(sampler);
  // The histogram counts in nanoseconds: 50,000,000 become 50 ms.
  return { result, time, block: delay.max / 1e6, growth: (highest - before) / MB };
}

/**
 * One round over the current library. The backup must come before unzip and `extractV1`, which
 * both read its archive and so have the same work to do. The scratch folder and the backup are
 * removed at the end, so that rounds do not pile up on the disk.
 */
async function packAndExtract(dataDir: string) {
  const scratch = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  // `-n` takes suffixes joined by colons and stores such files without compressing them. With the
  // list taken from the backup's own format, zip is spared the same work. The folder of backups is
  // left out, or zip would pack earlier archives too.
  const zipArguments = ['-rq', '-n', STORED_TYPES.join(':'), join(scratch, 'reference.zip'), '.', '-x', 'backups/*'];
  const zip = await watch(() => run('zip', zipArguments, { cwd: dataDir }));
  const backup = await watch(() => backupFull());
  const archive = inBackupDir(backup.result.fileName);
  const unzip = await watch(() => run('unzip', ['-q', archive, '-d', join(scratch, 'unzip')]));
  const { signal } = new AbortController();
  const extract = await watch(() => extractV1(archive, { into: join(scratch, 'own'), signal, onProgress() {} }));
  // Timed apart from the extraction, but added to it in the reported time.
  const flush = await watch(() => flushFiles('', extract.result.files));
  rmSync(scratch, { recursive: true });
  await deleteBackup(backup.result.fileName);
  return { zip, backup, unzip, extract, flush };
}

type Round = Awaited<ReturnType<typeof packAndExtract>>;

/**
 * Fills, measures and clears one library after another in the same data directory, so the sizes of
 * the libraries never add up on the disk.
 */
async function measureAll(): Promise<Map<string, Round[]>> {
  const dataDir = useTemporaryStore();
  getDatabase();
  const measured = new Map<string, Round[]>();
  for (const [library, fill] of Object.entries(LIBRARIES)) {
    fill(dataDir);
    const rounds: Round[] = [];
    for (let round = 0; round < ROUNDS; round++) rounds.push(await packAndExtract(dataDir));
    measured.set(library, rounds);
    for (const folder of ['images', 'videos', 'workspaces']) {
      rmSync(join(dataDir, folder), { recursive: true, force: true });
    }
  }
  return measured;
}

/**
 * Shared by the twelve measurements of the libraries: the first one asked for runs all the rounds,
 * and the others only pick their numbers from the result.
 */
let measuring: ReturnType<typeof measureAll> | undefined;

function measure(library: Library, pick: (round: Round) => number) {
  measuring ??= measureAll();
  return measuring.then((measured) => median((measured.get(library) ?? []).map(pick)));
}

async function besideStartWithoutBackup() {
  // The copy below must not happen in the middle of a round. If no library has been measured, this
  // is undefined and passes at once.
  await measuring;
  closeDatabase();
  const compared = await compare(async (display) => {
    const cloud = await startTestCloud();
    const { userData, start, remove } = await installation(display, cloud.url, await cloud.signIn());
    const path = join(userData, 'trellisk.db');
    copyFileSync(getDatabasePath(), path);
    // Both settings are written before each start, since the start before may have changed them.
    // The connection is closed before the application opens the same file.
    const startWith = (interval: string) => () => {
      const store = new Database(path);
      store.prepare("REPLACE INTO settings VALUES ('backup_auto_interval', ?), ('backup_last_auto', '')").run(interval);
      store.close();
      return start();
    };
    // Own and reference start the same installation with the same store and differ only in the
    // interval.
    return { own: startWith('daily'), reference: startWith('off'), end: () => cloud.stop().then(remove) };
  });
  return { ...compared, aim: 'at most 1.2 times the start without one' };
}

function measurementsOf(library: Library, timesZip: number, restoreAim: string) {
  return [
    {
      name: `${library}: a full backup`,
      run: async () => ({
        value: await measure(library, ({ backup }) => backup.time),
        reference: await measure(library, ({ zip }) => zip.time),
        unit: 'ms',
        aim: `at most ${timesZip} times zip`,
      }),
    },
    {
      name: `${library}: extracting, checking and flushing it`,
      run: async () => ({
        value: await measure(library, ({ extract, flush }) => extract.time + flush.time),
        reference: await measure(library, ({ unzip }) => unzip.time),
        unit: 'ms',
        aim: restoreAim,
      }),
    },
    {
      name: `${library}: the longest block`,
      run: async () => ({
        value: await measure(library, ({ backup, extract, flush }) =>
          Math.max(backup.block, extract.block, flush.block),
        ),
        unit: 'ms',
        aim: 'at most 50 ms',
      }),
    },
    {
      name: `${library}: growth of memory`,
      run: async () => ({
        value: await measure(library, ({ backup, extract }) => Math.max(backup.growth, extract.growth)),
        unit: 'MB',
        aim: 'below 200 MB',
      }),
    },
  ];
}

export const measurements = [
  ...measurementsOf('photos and videos, 1.5 GB', 0.9, 'at most 2 times unzip'),
  ...measurementsOf('20,000 small files', 2.5, 'at most 5 s'),
  ...measurementsOf('a store of 200 MB', 1.5, 'at most 2 times unzip'),
  { name: 'from the start to the painted frame with a due backup', run: besideStartWithoutBackup },
];
