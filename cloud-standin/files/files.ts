// Files that answers name: uploads, drawn pictures and videos.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isBmp } from '#common/pictures/bmp';
import type { Routes } from '../http/call';
import { errorText, Refusal } from '../http/errors';
import type { UploadedFile } from '../http/fields';
import { FileReply } from '../http/reply';
import { newId } from '../ids';
import { FILES } from './addresses';
import { drawPicture } from './pictures';

const MAX_UPLOAD_BYTES = 1024 ** 3;

/** Files by their path. When all together grow too large, the oldest go. */
export class FileStore {
  #files = new Map<string, FileReply>();
  #size = 0;

  add(bytes: Buffer, type: string, extension: string): string {
    const path = `${FILES}uploads/${newId()}.${extension}`;
    this.#files.set(path, new FileReply(bytes, type));
    this.#size += bytes.length;
    for (const [oldest, file] of this.#files) {
      if (this.#size <= MAX_UPLOAD_BYTES) break;
      this.#files.delete(oldest);
      this.#size -= file.bytes.length;
    }
    return path;
  }

  get(path: string): FileReply | undefined {
    return this.#files.get(path);
  }
}

const SIGNATURES: [bytes: string, offset: number, type: string, extension: string][] = [
  ['\x89PNG', 0, 'image/png', 'png'],
  ['\xff\xd8\xff', 0, 'image/jpeg', 'jpg'],
  ['GIF8', 0, 'image/gif', 'gif'],
  ['WEBP', 8, 'image/webp', 'webp'],
];

/** Keeps an uploaded file. Pictures are known by their bytes, since callers guess the type from the name. */
export async function keepUpload(store: FileStore, file: UploadedFile): Promise<string> {
  const bytes = Buffer.from(await file.arrayBuffer());
  const head = bytes.toString('latin1', 0, 12);
  const known = SIGNATURES.find(([signature, offset]) => head.startsWith(signature, offset));
  if (known) return store.add(bytes, known[2], known[3]);
  if (isBmp(bytes)) return store.add(bytes, 'image/bmp', 'bmp');
  const extension = /\.([a-z0-9]{1,5})$/i.exec(file.name)?.[1]?.toLowerCase() ?? 'bin';
  return store.add(bytes, file.type || 'application/octet-stream', extension);
}

/** The one video that every task answers with. It stands beside the sources, also when the program is built. */
export function readVideo(): Promise<Buffer> {
  let root = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(root, 'package.json'))) root = dirname(root);
  return readFile(join(root, 'cloud-standin/files/video.mp4'));
}

/** The file behind a path of ours. */
export async function readStoredFile(store: FileStore, path: string): Promise<FileReply> {
  const drawn = /^\/files\/drawn\/([0-9a-f]+)-(\d{1,4})x(\d{1,4})\.png$/.exec(path);
  if (drawn) {
    const [, hash = '', width, height] = drawn;
    return new FileReply(await drawPicture(hash, { width: Number(width), height: Number(height) }), 'image/png');
  }
  if (/^\/files\/videos\/[^/]+\.mp4$/.test(path)) return new FileReply(await readVideo(), 'video/mp4');
  const file = store.get(path);
  if (!file) throw new Refusal(404, errorText(404, path));
  return file;
}

export const fileRoutes: Routes = {
  'GET /files/{kind}/{name}': (call) => readStoredFile(call.state.files, call.path),
};
