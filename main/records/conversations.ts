/*
 * Stores conversations as database rows and gives each one a folder of its own under the data
 * directory. The row is what counts: it is written before the folder and deleted before it, and a
 * folder that cannot be made or removed is only logged. Titles and new messages move updated_at,
 * by which the list is sorted, while a change of model does not. Deletion first waits for running
 * turns to be cancelled.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import type { Conversation, ModelChoice } from '#common/records/conversation';
import { pathIn } from '#main/core/files';
import { getDataDir } from '#main/core/installation/dataDir';
import { getDatabase } from '#main/core/store/database';
import { cancelTurns } from './turns';

/** The folder in which the agent's file and command tools work for one conversation. It may not exist yet. */
export function workspacePath(conversationId: string): string {
  return pathIn(getDataDir(), 'workspaces', conversationId);
}

export function listConversations(botId: string): Conversation[] {
  // Rows with the same updated_at fall back to the rowid, so the later insert comes first and the
  // order stays stable.
  return getDatabase()
    .prepare<[string], Conversation>(
      'SELECT * FROM conversations WHERE bot_id = ? ORDER BY updated_at DESC, rowid DESC',
    )
    .all(botId);
}

export function getConversation(id: string): Conversation | null {
  return getDatabase().prepare<[string], Conversation>('SELECT * FROM conversations WHERE id = ?').get(id) ?? null;
}

/**
 * An empty title counts as none and becomes 'New Chat'. A missing half of a model choice is stored
 * as '', so { provider_id: 'p' } gives 'p' and ''.
 */
export function createConversation(
  botId: string,
  title?: string,
  initialModel?: ModelChoice,
  initialImageModel?: ModelChoice,
): Conversation {
  const id = randomUUID();
  const now = new Date().toISOString();
  getDatabase()
    .prepare(
      `INSERT INTO conversations (id, bot_id, title, active_model_provider_id, active_model_id,
         active_image_provider_id, active_image_model_id, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      id,
      botId,
      title || 'New Chat',
      initialModel?.provider_id ?? '',
      initialModel?.model_id ?? '',
      initialImageModel?.provider_id ?? '',
      initialImageModel?.model_id ?? '',
      now,
      now,
    );
  // The row is already stored here, so a failure must not reach the caller as if no conversation
  // had been made.
  try {
    mkdirSync(workspacePath(id), { recursive: true });
  } catch (error) {
    console.error('Failed to create workspace dir:', error);
  }
  // Reading the row back also returns the columns that the insert leaves to the database, such as
  // title_by_user.
  return getConversation(id) as Conversation;
}

/** Sets the title that the user chose. It stays: automatic titles no longer replace it. */
export function updateConversationTitle(id: string, title: string): void {
  getDatabase()
    .prepare('UPDATE conversations SET title = ?, title_by_user = 1, updated_at = ? WHERE id = ?')
    .run(title, new Date().toISOString(), id);
}

/** Sets a title made by the application, unless the user has chosen one; tells whether it did. */
export function updateAutomaticTitle(id: string, title: string): boolean {
  // The check for the user's title sits in the same statement as the write, so nothing can come
  // between them. An unknown id also gives false.
  return (
    getDatabase()
      .prepare('UPDATE conversations SET title = ?, updated_at = ? WHERE id = ? AND title_by_user = 0')
      .run(title, new Date().toISOString(), id).changes > 0
  );
}

export function updateConversationModel(id: string, providerId?: string, modelId?: string): void {
  // Both columns are overwritten together: an omitted argument clears its column to '' and does
  // not keep the old value.
  getDatabase()
    .prepare('UPDATE conversations SET active_model_provider_id = ?, active_model_id = ? WHERE id = ?')
    .run(providerId ?? '', modelId ?? '', id);
}

export function updateConversationImageModel(id: string, providerId?: string, modelId?: string): void {
  getDatabase()
    .prepare('UPDATE conversations SET active_image_provider_id = ?, active_image_model_id = ? WHERE id = ?')
    .run(providerId ?? '', modelId ?? '', id);
}

/** Deletes a conversation with its messages and its folder. */
export async function deleteConversation(id: string): Promise<boolean> {
  // A turn that still ran could go on writing messages or files for a conversation that is gone.
  // If cancelling rejects, nothing is deleted.
  await cancelTurns([id]);
  const { changes } = getDatabase().prepare('DELETE FROM conversations WHERE id = ?').run(id);
  try {
    // workspacePath is called inside the try, so an id for which it throws is logged as well. With
    // force, a folder that does not exist is no error.
    await rm(workspacePath(id), { recursive: true, force: true });
  } catch (error) {
    console.error('Failed to cleanup workspace:', error);
  }
  // Tells whether a row was deleted, whatever became of the folder.
  return changes > 0;
}
