// The release that this build's feed offers, and its file.
import { createHash } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdateAvailableEvent } from '#common/installation/updates';
import { pathIn, replaceFileBy } from '#main/core/files';
import { sendRequest } from '#main/core/http';
import { getRuntimeConfig } from '#main/core/installation/runtimeConfig';
import { getDesktopDir } from '#main/core/installation/userData';
import { updateSystem } from './updateSystem';
import { parseYaml } from './yaml';

const DESCRIPTION_LIMIT_MS = 30_000;

interface ReleaseFile {
  url: string;
  size: number;
  /** In Base64 */
  sha512: string;
}

export interface Release extends UpdateAvailableEvent {
  file: ReleaseFile;
}

async function request(url: string, timeoutMs?: number) {
  // Only a failure before the response arrives gets this message; one that occurs while the body
  // is read reaches the caller as it is.
  const response = await sendRequest(url, { timeoutMs }).catch(() => {
    throw new Error('无法连接更新服务，请检查网络');
  });
  // A body can be read once, so a caller uses either `text` or `body`, not both.
  if (response.ok && response.body) return { text: () => response.text(), body: response.body };
  // An unread body could keep its connection occupied, so it is given up before the error is
  // thrown.
  await response.body?.cancel();
  throw new Error(`更新服务返回错误 ${response.status}`);
}

export async function fetchRelease(): Promise<Release> {
  // Exactly one closing slash is needed: against a base ending in `/updates`, `new URL` would
  // replace that segment and ask for `/latest.yml` instead of `/updates/latest.yml`.
  const address = new URL(updateSystem().description, getRuntimeConfig().updateUrl.replace(/\/*$/, '/')).href;
  const description = await request(address, DESCRIPTION_LIMIT_MS);
  const text = await description.text();
  try {
    return readRelease(text, address);
  } catch {
    throw new Error('更新服务的版本说明无法读取');
  }
}

function readRelease(text: string, address: string): Release {
  const { version, releaseNotes, files } = parseYaml(text) as unknown as UpdateAvailableEvent & {
    files: ReleaseFile[];
  };
  const file = files.find(({ url }) => url.includes(process.arch)) ?? files[0]; // of several, each names its processor
  if (!version || !file?.sha512) throw new Error('Incomplete');
  return {
    version,
    releaseNotes,
    file: { url: new URL(file.url, address).href, size: Number(file.size), sha512: file.sha512 },
  };
}

/** Downloads a release's file and answers its path. A file that is not exactly the announced one is deleted. */
export async function downloadRelease({ file }: Release, onProgress: (transferred: number) => void): Promise<string> {
  // The last segment of the path, decoded: `files/Setup%201.sh` becomes `Setup 1.sh`.
  const name = decodeURIComponent(new URL(file.url).pathname.split('/').at(-1) ?? '');
  const folder = join(getDesktopDir(), 'updates');
  const path = pathIn(folder, name);
  // Asked for before the folder is emptied, so a refused request leaves an earlier download where
  // it is. No time limit is passed, unlike for the description.
  const { body } = await request(file.url);
  await rm(folder, { recursive: true, force: true }); // earlier versions
  await mkdir(folder, { recursive: true });

  const digest = createHash('sha512');
  let transferred = 0;
  async function* check(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      transferred += chunk.length;
      // Stops before the surplus is written. With 100 bytes announced and two chunks of 60, the
      // first is written and `transferred` ends at 120, so the comparison of sizes below fails.
      if (transferred > file.size) return;
      digest.update(chunk);
      onProgress(transferred);
      yield chunk;
    }
  }
  try {
    await replaceFileBy(path, async (beside) => {
      await writeFile(beside, check(body), { mode: 0o755 }); // a stream may open its file only after a failure
      // Valid only after `writeFile` has drained `check`, which does the counting and hashing. The
      // throw happens inside the callback, before the file is accepted under its final name.
      const isAnnounced = transferred === file.size && digest.digest('base64') === file.sha512;
      if (!isAnnounced) throw new Error('下载的文件不完整或已被改动，请重新下载');
    });
  } catch (error) {
    // Node's fetch reports a body that breaks off as a TypeError. Other errors, such as the
    // mismatch above, keep their own message.
    throw error instanceof TypeError ? new Error('下载中断，请检查网络后重试') : error;
  }
  return path;
}
