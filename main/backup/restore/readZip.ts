// Reads an archive that anybody may have made or altered.
import { createHash } from 'node:crypto';
import { mkdir, open, stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import type { BackupManifest } from '#common/installation/backup';
import { chunkWriter } from '../chunks';
import { DATA_PREFIX, MANIFEST_NAME, parseManifest, pathFault } from '../format';
import type { OnProgress } from '../task';
import { createPlaces } from './names';
import { entriesOf, type ZipEntry } from './zipEntries';

/** A manifest hardly shrinks, since most of it is hashes: one beyond both measures is made to fill the memory. */
const ROOMY_MANIFEST = 1 << 20;
const MANIFEST_TO_ARCHIVE = 10;

export async function readManifestV1(path: string): Promise<BackupManifest> {
  for await (const entry of entriesOf(path)) {
    if (entry.name !== MANIFEST_NAME) continue;
    const { size } = await stat(path);
    if (entry.size > Math.max(ROOMY_MANIFEST, size * MANIFEST_TO_ARCHIVE)) throw new Error('manifest 大得不合理');
    return parseManifest(await text(entry.read()));
  }
  throw new Error('备份文件中没有 manifest.json');
}

interface Extraction {
  into: string;
  signal: AbortSignal;
  onProgress: OnProgress;
}

/** Done when every file of the manifest lies in the folder and matches its hash; answers their paths too. */
export async function extractV1(archive: string, { into, signal, onProgress }: Extraction) {
  const manifest = await readManifestV1(archive);
  const hashes = new Map(manifest.files.map(({ path, sha256 }) => [path, sha256]));
  const total = manifest.files.length;
  const written = new Set<string>(); // distinct files, so that a doubled entry cannot hide a missing one
  const folders = new Set<string>();
  const placeOf = createPlaces();

  for await (const entry of entriesOf(archive)) {
    signal.throwIfAborted();
    const { name } = entry;
    if (name === MANIFEST_NAME || name.endsWith('/')) continue;
    const expected = hashes.get(name);
    if (expected === undefined) {
      console.warn('[backup] zip entry not in manifest:', name);
      continue;
    }
    const relPath = safeRelPath(name, into);
    const target = resolve(into, placeOf(relPath));
    if (!folders.has(dirname(target))) await mkdir(dirname(target), { recursive: true });
    folders.add(dirname(target));
    const { sha256, bytes } = await writeEntry(entry, target, signal);
    if (sha256 !== expected) throw new Error(`校验失败: ${name}\n期望 ${expected}\n实际 ${sha256}`);
    written.add(target);
    onProgress({ phase: 'extract', current: written.size, total, fileName: relPath, bytes });
  }
  if (written.size !== total) {
    throw new Error(`备份文件不完整：manifest 声明 ${total} 个文件，实际解压 ${written.size} 个`);
  }
  return { manifest, files: [...written], folders: [...folders] };
}

function safeRelPath(name: string, folder: string): string {
  const relPath = name.slice(DATA_PREFIX.length);
  const fault = name.startsWith(DATA_PREFIX) ? pathFault(relPath, folder) : 'illegal';
  if (fault) throw new Error(`${fault === 'illegal' ? '非法 zip 路径' : 'zip 路径解析后越界'}: ${name}`);
  return relPath;
}

async function writeEntry(entry: ZipEntry, target: string, signal: AbortSignal) {
  const file = await open(target, 'w', entry.isExecutable ? 0o777 : 0o666);
  try {
    const { write, end } = chunkWriter(file);
    const hash = createHash('sha256');
    let bytes = 0;
    for await (const chunk of entry.read()) {
      signal.throwIfAborted();
      hash.update(chunk);
      bytes += chunk.length;
      await write(chunk);
    }
    await end();
    await file.utimes(new Date(), entry.modified);
    return { sha256: hash.digest('hex'), bytes };
  } finally {
    await file.close();
  }
}
