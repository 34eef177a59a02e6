// The files that a node holds, and their removal.
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { copyFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { contentOf, makerOf, nodeFileName } from '#common/canvasFileNames';
import { extensionOf } from '#common/paths';
import { flushFile, pathIn } from '#main/core/files';
import { decodeImageDataUrl } from '#main/core/images';
import { getDatabase } from '#main/core/store/database';
import { removeByRelativePath } from '#main/gallery/archive';
import { withoutCreations } from './creations';
import { getProjectImageDir, projectFolder, toRelativePath } from './folders';

interface NewFile {
  /** With its extension */
  content: string;
  write(path: string): Promise<void>;
}

/** For each node, by their future paths, the files that wait for the rest of their set; each with its temporary path */
const putBy = new Map<string, Map<string, string>>();

/** One thing that cannot be removed must not keep the others. */
function attempt(step: () => unknown): void {
  try {
    step();
  } catch (error) {
    console.warn('[Canvas] Cleaning up failed:', error);
  }
}

/** The rest of such a set may never come. */
function discardPutBy(owner: string): void {
  for (const temporary of putBy.get(owner)?.values() ?? []) attempt(() => rmSync(temporary));
  putBy.delete(owner);
}

/** For each node, the names of the replaced files that its record still names */
const outgoing = new Map<string, Set<string>>();

/** Removes these files of a node; those that its record names wait until it no longer does. */
function removeUnnamed(projectId: string, nodeId: string, names: string[]): void {
  const record = getDatabase().prepare<[string], string>('SELECT data FROM canvas_nodes WHERE id = ?').pluck();
  const data = record.get(nodeId) ?? '';
  const isNamed = (name: string) => data.includes(JSON.stringify(name).slice(1, -1));
  outgoing.set(nodeId, new Set(names.filter(isNamed)));
  for (const name of names) {
    if (isNamed(name)) continue;
    attempt(() => removeByRelativePath(toRelativePath(projectId, name)));
    attempt(() => rmSync(join(projectFolder(projectId), name)));
  }
}

/** To be called when a node's record has changed. */
export function removeReplacedFiles(projectId: string, nodeId: string): void {
  const names = outgoing.get(nodeId);
  if (names?.size) attempt(() => removeUnnamed(projectId, nodeId, [...names]));
}

function filesOf(nodeId: string, names: string[]): string[] {
  return names.filter((name) => makerOf(name) === nodeId);
}

/**
 * Removes the files of these nodes and the gallery records that point at them, all but creations. What a node's record
 * still names goes when that changes. Never fails.
 */
export function cleanupNodeFiles(projectId: string, ...nodeIds: string[]): void {
  const owners = nodeIds.filter(Boolean);
  if (!projectId || !owners.length) return;
  const cleanUp = () => {
    const folder = projectFolder(projectId);
    for (const id of owners) discardPutBy(join(folder, id));
    const names = existsSync(folder) ? readdirSync(folder) : [];
    const owned = owners.flatMap((id) => filesOf(id, names));
    const going = withoutCreations(owned);
    for (const id of owners) removeUnnamed(projectId, id, filesOf(id, going));
  };
  attempt(() => getDatabase().transaction(() => attempt(cleanUp))());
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
      const name = basename(target);
      const isOverwritten = outgoing.get(nodeId)?.delete(name);
      if (isOverwritten) attempt(() => removeByRelativePath(toRelativePath(projectId, name)));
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
