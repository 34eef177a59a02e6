// The files that a node is given, which take the place of all it had.
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { copyFile, rm, writeFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { contentOf, makerOf, nodeFileName } from '#common/canvasFileNames';
import { extensionOf } from '#common/paths';
import { flushFile, pathIn } from '#main/core/files';
import { decodeImageDataUrl } from '#main/core/images';
import { removeByRelativePath } from '#main/gallery/archive';
import { getProjectImageDir, projectFolder, toRelativePath } from './folders';
import { attempt, removeUnneeded } from './neededFiles';

interface NewFile {
  /** With its extension */
  content: string;
  write(path: string): Promise<void>;
}

/** For each node, by their future paths, the files that wait for the rest of their set; each with its temporary path */
const putBy = new Map<string, Map<string, string>>();

/** The rest of such a set may never come. */
function discardPutBy(owner: string): void {
  for (const temporary of putBy.get(owner)?.values() ?? []) attempt(() => rmSync(temporary));
  putBy.delete(owner);
}

/** Removes what a node has made or was given and nothing needs. Never fails. */
export function cleanupNodeFiles(projectId: string, nodeId: string): void {
  attempt(() => {
    const folder = projectFolder(projectId);
    discardPutBy(pathIn(folder, nodeId));
    const names = existsSync(folder) ? readdirSync(folder) : [];
    removeUnneeded(
      projectId,
      names.filter((name) => makerOf(name) === nodeId),
    );
  });
}

/**
 * Gives a node these files in place of all it had, and answers their paths. They are written under names that belong
 * to no node before anything is removed, so a full disk, or a source among the old files, costs nothing.
 * With `hasMore` they are only put by, and come in with those of the last call.
 */
async function replaceNodeFiles(projectId: string, nodeId: string, files: Iterable<NewFile>, hasMore = false) {
  const folder = projectFolder(projectId);
  const owner = pathIn(folder, nodeId);
  const waiting = putBy.get(owner) ?? new Map<string, string>();
  putBy.delete(owner);
  try {
    const planned = [...files].map(({ content, write }) => ({
      write,
      target: pathIn(folder, nodeFileName(nodeId, content)),
    }));
    getProjectImageDir(projectId);
    for (const { write, target } of planned) {
      const temporary = waiting.get(target) ?? pathIn(folder, `~${randomUUID()}-${basename(target)}`);
      waiting.set(target, temporary);
      await write(temporary);
      await flushFile(temporary);
    }
    if (hasMore) {
      putBy.set(owner, waiting);
      return [];
    }
    cleanupNodeFiles(projectId, nodeId);
    for (const [target, temporary] of waiting) {
      attempt(() => removeByRelativePath(toRelativePath(projectId, basename(target)))); // the gallery may know a former one
      renameSync(temporary, target);
    }
  } catch (error) {
    await Promise.allSettled([...waiting.values()].map((temporary) => rm(temporary, { force: true })));
    throw error;
  }
  return [...waiting.keys()].map((target) => toRelativePath(projectId, basename(target)));
}

function parseDataUrl(dataUrl: string): { buffer: Buffer; ext: string } {
  const picture = decodeImageDataUrl(dataUrl);
  if (!picture || /[\r\n]/.test(dataUrl)) throw new Error('Invalid data URL');
  return { buffer: picture.bytes, ext: ['jpg', 'webp', 'gif'].includes(picture.extension) ? picture.extension : 'png' };
}

function pictureFile(name: string | number, dataUrl: string): NewFile {
  const { buffer, ext } = parseDataUrl(dataUrl);
  return { content: `${name}.${ext}`, write: (path) => writeFile(path, buffer) };
}

export async function saveNodeImage(projectId: string, nodeId: string, dataUrl: string) {
  const [image_path = ''] = await replaceNodeFiles(projectId, nodeId, [pictureFile(Date.now(), dataUrl)]);
  return { image_path };
}

/** Answers the copy's path. */
export async function copyIntoNode(projectId: string, nodeId: string, sourcePath: string): Promise<string> {
  const content = `${Date.now()}.${extensionOf(sourcePath) || 'mp4'}`;
  const write = (path: string) => copyFile(sourcePath, path);
  const [copied = ''] = await replaceNodeFiles(projectId, nodeId, [{ content, write }]);
  return copied;
}

export async function saveNodeVideo(projectId: string, nodeId: string, sourcePath: string) {
  if (!sourcePath || !existsSync(sourcePath)) throw new Error('源视频文件不存在');
  return { video_path: await copyIntoNode(projectId, nodeId, sourcePath) };
}

interface Frame {
  id: string;
  dataUrl: string;
}

/** Decodes only when it is read, so that a bad frame also takes the earlier portions with it. */
function* frameFiles(frames: Frame[]) {
  for (const frame of Array.isArray(frames) ? frames : []) {
    if (frame?.id && frame.dataUrl) yield pictureFile(frame.id, frame.dataUrl);
  }
}

/**
 * Frames that lack an id or a picture are left out. Large ones come in portions, all but the last with `hasMore`;
 * the last call answers for all.
 */
export async function saveNodeFrames(projectId: string, nodeId: string, frames: Frame[], hasMore = false) {
  const paths = await replaceNodeFiles(projectId, nodeId, frameFiles(frames), hasMore);
  return paths.map((path) => ({ id: contentOf(path), path }));
}

export function deleteNodeImage(projectId: string, nodeId: string) {
  cleanupNodeFiles(projectId, nodeId);
  return { ok: true };
}
