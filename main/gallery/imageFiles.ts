// Looks at many files while the rest of the back end goes on.
import { once } from 'node:events';
import type { Dirent } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { extensionOf } from '#common/paths';
import { workerFile } from '#main/core/installation/application';
import type { FileQuestions } from './fileQuestions.worker';

const IMAGE_EXTENSIONS = new Set(['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'svg']);

function isImageFile(name: string): boolean {
  return IMAGE_EXTENSIONS.has(extensionOf(name));
}

/** The pictures of a folder, in the order of the disk. What cannot be read is passed over. */
export async function listImages(folder: string, recursive: boolean): Promise<string[]> {
  const images: string[] = [];
  const entered = new Set<string>(); // each real folder is entered once, so that links which lead back end there
  async function enter(path: string) {
    let entries: Dirent[];
    try {
      const real = await realpath(path);
      if (entered.has(real)) return;
      entered.add(real);
      entries = await readdir(path, { withFileTypes: true });
    } catch {
      return;
    }
    for (const entry of entries) {
      const entryPath = join(path, entry.name);
      const target = entry.isSymbolicLink() ? await stat(entryPath).catch(() => undefined) : entry;
      if (target?.isFile() && isImageFile(entry.name)) images.push(entryPath);
      if (target?.isDirectory() && recursive) await enter(entryPath);
    }
  }
  await enter(folder);
  return images;
}

const MOST_THREADS = 4;
const WORTH_A_THREAD = 1000;

/** Asks the same of every file. Calls that block are much faster for many small files, so threads make them. */
export async function askFiles<Question extends keyof FileQuestions>(
  question: Question,
  paths: string[],
): Promise<ReturnType<FileQuestions[Question]>[]> {
  const share = Math.max(Math.ceil(paths.length / MOST_THREADS), WORTH_A_THREAD);
  const shares = Array.from({ length: Math.ceil(paths.length / share) }, (_, index) =>
    paths.slice(index * share, (index + 1) * share),
  );
  const answers = await Promise.all(
    shares.map(async (part) => {
      const thread = new Worker(workerFile('fileQuestions'), { workerData: { question, paths: part } });
      const [answer] = await once(thread, 'message');
      return answer as ReturnType<FileQuestions[Question]>[];
    }),
  );
  return answers.flat();
}
