// The sessions under which generations are filed. Without a wish of the caller all of them lie in the oldest.
import { randomUUID } from 'node:crypto';
import type { ImageSession, ImageSessionInput } from '#common/records/imageGeneration';
import { getDatabase } from '#main/core/store/database';

export function listImageSessions(): ImageSession[] {
  return getDatabase()
    .prepare<[], ImageSession>('SELECT * FROM image_sessions ORDER BY updated_at DESC, rowid DESC')
    .all();
}

export function getImageSession(id: string): ImageSession | null {
  return getDatabase().prepare<[string], ImageSession>('SELECT * FROM image_sessions WHERE id = ?').get(id) ?? null;
}

export function createImageSession(data?: ImageSessionInput): ImageSession {
  const id = randomUUID();
  const now = new Date().toISOString();
  getDatabase()
    .prepare(
      `INSERT INTO image_sessions (id, title, model_provider_id, model_id, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
    )
    .run(id, data?.title || 'New Image', data?.model_provider_id || null, data?.model_id || '', now, now);
  return getImageSession(id) as ImageSession;
}

/** A field that is absent or null keeps its value. */
export function updateImageSession(id: string, data: ImageSessionInput): ImageSession | null {
  getDatabase()
    .prepare(
      `UPDATE image_sessions SET title = coalesce(?, title), model_provider_id = coalesce(?, model_provider_id),
         model_id = coalesce(?, model_id), updated_at = ? WHERE id = ?`,
    )
    .run(data.title, data.model_provider_id, data.model_id, new Date().toISOString(), id);
  return getImageSession(id);
}

/** Its records go with it; their files stay, and so do their places in the gallery. */
export function deleteImageSession(id: string): boolean {
  return getDatabase().prepare('DELETE FROM image_sessions WHERE id = ?').run(id).changes > 0;
}

export function getOrCreateDefaultSession(): string {
  const oldest = getDatabase().prepare<[], string>('SELECT id FROM image_sessions ORDER BY created_at, rowid LIMIT 1');
  return oldest.pluck().get() ?? createImageSession({ title: 'default' }).id;
}
