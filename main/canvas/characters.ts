/*
 * Keeps the characters of a canvas project as database rows, with the pictures it copies for them
 * as files in the project's image folder. Creating and cloning share two steps: the picture is
 * copied first, which may fail, and then one row is inserted with the resulting path. Deleting
 * removes the row only.
 */
import { randomUUID } from 'node:crypto';
import { copyFile } from 'node:fs/promises';
import { extensionOf } from '#common/paths';
import type { CanvasCharacter, CanvasCharacterInput, ClonedCharacter } from '#common/records/canvas';
import { pathIn, replaceFileBy } from '#main/core/files';
import { isPathUnder } from '#main/core/paths';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { getProjectImageDir, projectFolder, toRelativePath } from './folders';

/**
 * Newest first, with rowid deciding between rows of the same millisecond. cloneCharacters relies
 * on this order.
 */
export function listCharacters(projectId: string): CanvasCharacter[] {
  return getDatabase()
    .prepare<[string], CanvasCharacter>(
      'SELECT * FROM canvas_characters WHERE project_id = ? ORDER BY created_at DESC, rowid DESC',
    )
    .all(projectId);
}

function insertCharacter(projectId: string, data?: CanvasCharacterInput): CanvasCharacter {
  const character = {
    id: randomUUID(),
    project_id: projectId,
    name: data?.name || '',
    description: data?.description || '',
    ref_image_path: data?.ref_image_path || '',
    created_at: new Date().toISOString(),
  };
  getDatabase()
    .prepare(
      `INSERT INTO canvas_characters (id, project_id, name, description, ref_image_path, created_at)
       VALUES (@id, @project_id, @name, @description, @ref_image_path, @created_at)`,
    )
    .run(character);
  return character;
}

export function deleteCharacter(id: string) {
  getDatabase().prepare('DELETE FROM canvas_characters WHERE id = ?').run(id);
  return { ok: true };
}

/** A copy under a name that belongs to no node. Answers its path, or "" when there is nothing to copy. */
async function copyPicture(path: string, projectId: string): Promise<string> {
  // Stands outside the try, so an error here reaches the caller instead of turning into "".
  const folder = getProjectImageDir(projectId);
  if (!path) return '';
  const name = `char_${randomUUID()}.${extensionOf(path) || 'png'}`;
  try {
    await replaceFileBy(pathIn(folder, name), (beside) => copyFile(getAbsolutePath(path), beside));
    return toRelativePath(projectId, name);
  } catch {
    return '';
  }
}

/** A picture in the project's folder is some node's and goes with it, so the character gets a copy of its own. */
export async function createCharacter(projectId: string, data?: CanvasCharacterInput): Promise<CanvasCharacter> {
  // With no picture, `given` is "" and so are `isNodeFile` and `copy`, so "" is stored. A path
  // outside the project's folder, or one whose copy failed, is stored as it was given.
  const given = data?.ref_image_path ?? '';
  const isNodeFile = given && isPathUnder(getAbsolutePath(given), projectFolder(projectId));
  const copy = isNodeFile && (await copyPicture(given, projectId));
  return insertCharacter(projectId, { ...data, ref_image_path: copy || given });
}

export async function cloneCharacters(sourceProjectId: string, targetProjectId: string): Promise<ClonedCharacter[]> {
  const cloned: ClonedCharacter[] = [];
  // The oldest first, so that the copies are listed in the order of the originals.
  for (const { id, name, description, ref_image_path: source } of listCharacters(sourceProjectId).reverse()) {
    // A failed copy gives "", so the character is still cloned, but without a picture.
    const ref_image_path = await copyPicture(source, targetProjectId);
    const copy = insertCharacter(targetProjectId, { name, description, ref_image_path });
    // Undoes the reversal: for originals listed C, B, A the rows go in as A, B, C, and the answer
    // is C, B, A again.
    cloned.unshift({ old_id: id, new_id: copy.id, ref_image_path });
  }
  return cloned;
}
