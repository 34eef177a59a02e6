// A full backup and its extraction beside zip and unzip, and a start that has a backup to make.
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
import { extractV1 } from '#main/backup/restore/readZip';
import { closeDatabase, getDatabase, getDatabasePath } from '#main/core/store/database';
import { useTemporaryStore } from '../tools';
import { compare, installation } from './start';

const MB = 1 << 20;
const run = promisify(execFile);

const WORDS = Array.from({ length: 3000 }, (_, index) => String.fromCodePoint(0x4e00 + index * 5, 0x5000 + index));
const prose = (words: number) =>
  Array.from({ length: words }, () => WORDS[Math.floor(Math.random() ** 3 * WORDS.length)]).join('');

/** 200 photos of 2 MB, 4000 small texts and a store of 200 MB */
function fillDataDir(): string {
  const dataDir = useTemporaryStore();
  for (const folder of ['images', 'workspaces']) mkdirSync(join(dataDir, folder), { recursive: true });
  for (let index = 0; index < 200; index++) writeFileSync(join(dataDir, 'images', `${index}.jpg`), randomBytes(2 * MB));
  for (let index = 0; index < 4000; index++) writeFileSync(join(dataDir, 'workspaces', `笔记${index}.md`), prose(400));
  const store = getDatabase();
  store.exec('CREATE TABLE filling (content TEXT)');
  const insert = store.prepare('INSERT INTO filling VALUES (?)');
  store.transaction(() => {
    for (let index = 0; index < 3500; index++) insert.run(prose(10_000));
  })();
  closeDatabase();
  getDatabase();
  return dataDir;
}

/** How long some work takes, how long it blocks the loop at most, and by how many MB the process grows meanwhile. */
async function watch<T>(work: () => Promise<T>) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  const before = process.memoryUsage.rss();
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
  return { result, time, block: delay.max / 1e6, growth: (highest - before) / MB };
}

async function packAndExtract() {
  const dataDir = fillDataDir();
  const scratch = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  const zipArguments = ['-rq', '-n', STORED_TYPES.join(':'), join(scratch, 'reference.zip'), '.'];
  const zip = await watch(() => run('zip', zipArguments, { cwd: dataDir }));
  const backup = await watch(() => backupFull());
  const archive = inBackupDir(backup.result.fileName);
  const unzip = await watch(() => run('unzip', ['-q', archive, '-d', join(scratch, 'unzip')]));
  const { signal } = new AbortController();
  const extract = await watch(() => extractV1(archive, { into: join(scratch, 'own'), signal, onProgress() {} }));
  rmSync(scratch, { recursive: true });
  return { zip, backup, unzip, extract };
}

let measured: ReturnType<typeof packAndExtract> | undefined;

function measure<T>(pick: (figures: Awaited<ReturnType<typeof packAndExtract>>) => T) {
  return () => {
    measured ??= packAndExtract();
    return measured.then(pick);
  };
}

async function besideStartWithoutBackup() {
  await measure(closeDatabase)();
  const compared = await compare(async (display) => {
    const cloud = await startTestCloud();
    const { userData, start, remove } = await installation(display, cloud.url, await cloud.signIn());
    const path = join(userData, 'trellisk.db');
    copyFileSync(getDatabasePath(), path);
    const startWith = (interval: string) => () => {
      const store = new Database(path);
      store.prepare("REPLACE INTO settings VALUES ('backup_auto_interval', ?), ('backup_last_auto', '')").run(interval);
      store.close();
      return start();
    };
    return { own: startWith('daily'), reference: startWith('off'), end: () => cloud.stop().then(remove) };
  });
  return { ...compared, aim: 'at most 1.2 times the start without one' };
}

export const measurements = [
  {
    name: 'a full backup',
    run: measure(({ backup, zip }) => ({
      value: backup.time,
      reference: zip.time,
      unit: 'ms',
      aim: 'at most 1.5 times zip',
    })),
  },
  {
    name: 'extracting and checking it',
    run: measure(({ extract, unzip }) => ({
      value: extract.time,
      reference: unzip.time,
      unit: 'ms',
      aim: 'at most 2 times unzip',
    })),
  },
  ...(['backup', 'extract'] as const).flatMap((work) => [
    {
      name: `${work}: the longest block`,
      run: measure((all) => ({ value: all[work].block, unit: 'ms', aim: 'at most 50 ms' })),
    },
    {
      name: `${work}: growth of memory`,
      run: measure((all) => ({ value: all[work].growth, unit: 'MB', aim: 'below 200 MB' })),
    },
  ]),
  { name: 'from the start to the painted frame with a due backup', run: besideStartWithoutBackup },
];
