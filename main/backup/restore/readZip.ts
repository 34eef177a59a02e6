// Reads an archive that anybody may have made or altered.
import { stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { serialize } from 'node:v8';
import type { BackupManifest, BackupProgressEvent } from '#common/installation/backup';
import { inBatches } from '#main/core/batches';
import { SMALL_FILE } from '../chunks';
import { DATA_PREFIX, MANIFEST_NAME, parseManifest, pathFault } from '../format';
import type { OnProgress } from '../task';
import { inThreads, share } from '../threads';
import { createPlaces } from './names';
import { entriesOf, type ZipEntry } from './zipEntries';

/** A manifest hardly shrinks, since most of it is hashes: one beyond both measures is made to fill the memory. */
const ROOMY_MANIFEST = 1 << 20;
const MANIFEST_TO_ARCHIVE = 10;

export async function readManifestV1(path: string): Promise<BackupManifest> {
  for await (const { entry, read } of entriesOf(path)) {
    if (entry.name !== MANIFEST_NAME) continue;
    const { size } = await stat(path);
    if (entry.size > Math.max(ROOMY_MANIFEST, size * MANIFEST_TO_ARCHIVE)) throw new Error('manifest 大得不合理');
    return await parseManifest(await text(read()));
  }
  throw new Error('备份文件中没有 manifest.json');
}

interface Extraction {
  into: string;
  signal: AbortSignal;
  onProgress: OnProgress;
}

/** A file of the manifest, and where it goes */
export interface FileToExtract {
  entry: ZipEntry;
  relPath: string;
  target: string;
  sha256: string;
}

export interface ExtractOrder {
  archive: string;
  /** The files in lists, each for one thread */
  lists: Uint8Array[];
}

/** Done when every file of the manifest lies in the folder and matches its hash; answers their paths too. */
export async function extractV1(archive: string, { into, signal, onProgress }: Extraction) {
  const manifest = await readManifestV1(archive);
  const total = manifest.files.length;
  const files = new Set<string>(); // distinct ones, so that a doubled entry cannot hide a missing one
  const events: BackupProgressEvent[] = [];
  const lists: Uint8Array[] = [];
  for await (const list of inLists(filesOf(archive, manifest, into))) {
    for (const { relPath, target, entry } of list) {
      files.add(target);
      events.push({ phase: 'extract', current: events.length + 1, total, fileName: relPath, bytes: entry.size });
    }
    lists.push(share(serialize(list)));
  }
  if (files.size !== total) {
    throw new Error(`备份文件不完整：manifest 声明 ${total} 个文件，实际解压 ${files.size} 个`);
  }
  await inThreads('extract', {
    data: { archive, lists } satisfies ExtractOrder,
    threads: lists.length,
    signal,
    onFile: (index) => onProgress(events[index] as BackupProgressEvent),
  });
  return { manifest, files: [...files], folders: [...new Set([...files].map(dirname))] };
}

const LIST_LENGTH = 1 << 22;

/** Each takes a thread some hundredths of a second. */
async function* inLists(files: AsyncIterable<FileToExtract>): AsyncGenerator<FileToExtract[]> {
  let list: FileToExtract[] = [];
  let length = 0;
  for await (const file of files) {
    list.push(file);
    length += SMALL_FILE + file.entry.size; // a small file takes as long as that much of a large one
    if (length < LIST_LENGTH) continue;
    yield list;
    [list, length] = [[], 0];
  }
  yield list;
}

async function* filesOf(archive: string, manifest: BackupManifest, into: string): AsyncGenerator<FileToExtract> {
  const hashes = new Map<string, string>();
  for await (const batch of inBatches(manifest.files)) for (const { path, sha256 } of batch) hashes.set(path, sha256);
  const placeOf = createPlaces();
  for await (const { entry } of entriesOf(archive)) {
    const { name } = entry;
    if (name === MANIFEST_NAME || name.endsWith('/')) continue;
    const sha256 = hashes.get(name);
    if (sha256 === undefined) {
      console.warn('[backup] zip entry not in manifest:', name);
      continue;
    }
    const relPath = safeRelPath(name, into);
    yield { entry, relPath, target: resolve(into, placeOf(relPath)), sha256 };
  }
}

function safeRelPath(name: string, folder: string): string {
  const relPath = name.slice(DATA_PREFIX.length);
  const fault = name.startsWith(DATA_PREFIX) ? pathFault(relPath, folder) : 'illegal';
  if (fault) throw new Error(`${fault === 'illegal' ? '非法 zip 路径' : 'zip 路径解析后越界'}: ${name}`);
  return relPath;
}
