/*
 * Stores agents in the bots table and reads them back as Bot objects. The list fields are JSON
 * text in the table: createBot and updateBot write them so, and parseBot decodes them on the way
 * out. Both writers end by reading the row through getBot, so callers get what the database holds.
 * Deleting has one more step, since turns in the agent's conversations are cancelled first.
 */
import { randomUUID } from 'node:crypto';
import type { Bot, BotInput, BotUpdate } from '#common/records/bot';
import { parseColumn, toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import type { AgentList } from './agentLists';
import { cancelTurns } from './turns';

type BotRow = Omit<Bot, AgentList> & Record<AgentList, string>;

function parseBot(row: BotRow): Bot {
  // An empty tool_approval reads as 'destructive'. Since updateBot starts from this parsed form,
  // its next write stores that word unless the caller gives another.
  return {
    ...row,
    kb_category_ids: parseColumn(row.kb_category_ids, []),
    skill_ids: parseColumn(row.skill_ids, []),
    mcp_ids: parseColumn(row.mcp_ids, []),
    prompt_skill_dirs: parseColumn(row.prompt_skill_dirs, []),
    tool_approval: row.tool_approval || 'destructive',
    enable_image_gen: toFlag(row.enable_image_gen),
  };
}

export function listBots(): Bot[] {
  const rows = getDatabase().prepare<[], BotRow>('SELECT * FROM bots ORDER BY created_at DESC, rowid DESC').all();
  return rows.map(parseBot);
}

export function getBot(id: string): Bot | null {
  const row = getDatabase().prepare<[string], BotRow>('SELECT * FROM bots WHERE id = ?').get(id);
  return row ? parseBot(row) : null;
}

export function createBot(data: BotInput): Bot {
  const id = randomUUID();
  const now = new Date().toISOString();
  // An empty persona_id becomes null because the foreign key would refuse '' as an unknown
  // persona. The name gets no default, so a missing one fails the insert.
  getDatabase()
    .prepare(
      `INSERT INTO bots (id, name, description, model_provider_id, model_id, persona_id, kb_only, kb_category_ids,
         skill_ids, mcp_ids, prompt_skill_dirs, tool_approval, enable_image_gen, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      id,
      data.name,
      data.description ?? '',
      data.model_provider_id || null,
      data.model_id ?? '',
      data.persona_id || null,
      toFlag(data.kb_only),
      JSON.stringify(data.kb_category_ids ?? []),
      JSON.stringify(data.skill_ids ?? []),
      JSON.stringify(data.mcp_ids ?? []),
      JSON.stringify(data.prompt_skill_dirs ?? []),
      data.tool_approval ?? 'destructive',
      toFlag(data.enable_image_gen),
      now,
      now,
    );
  return getBot(id) as Bot;
}

export function updateBot(id: string, data: BotUpdate): Bot | null {
  // No await stands between this read and the write below, so no other code on this thread can
  // change the row in between.
  const stored = getBot(id);
  if (!stored) return null;
  // Keeps the old value only for undefined, so null gets through. The fields that use ?? keep
  // theirs on null too, yet an empty list replaces the stored one.
  const given = <T>(value: T | undefined, before: T) => (value === undefined ? before : value);
  getDatabase()
    .prepare(
      `UPDATE bots SET name = ?, description = ?, model_provider_id = ?, model_id = ?, persona_id = ?, kb_only = ?,
         kb_category_ids = ?, skill_ids = ?, mcp_ids = ?, prompt_skill_dirs = ?, tool_approval = ?,
         enable_image_gen = ?, updated_at = ?
       WHERE id = ?`,
    )
    .run(
      data.name ?? stored.name,
      data.description ?? stored.description,
      given(data.model_provider_id, stored.model_provider_id), // null clears a reference
      data.model_id ?? stored.model_id,
      given(data.persona_id, stored.persona_id),
      toFlag(given(data.kb_only, stored.kb_only)),
      JSON.stringify(data.kb_category_ids ?? stored.kb_category_ids),
      JSON.stringify(data.skill_ids ?? stored.skill_ids),
      JSON.stringify(data.mcp_ids ?? stored.mcp_ids),
      JSON.stringify(data.prompt_skill_dirs ?? stored.prompt_skill_dirs),
      data.tool_approval ?? stored.tool_approval,
      toFlag(given(data.enable_image_gen, stored.enable_image_gen)),
      new Date().toISOString(),
      id,
    );
  return getBot(id);
}

/** Deletes an agent with its conversations and their messages; the conversations' folders stay. */
export async function deleteBot(id: string): Promise<boolean> {
  // The ids are collected while the conversations still exist, as they go with the agent. pluck
  // yields bare ids instead of row objects.
  const conversations = getDatabase().prepare<[string], string>('SELECT id FROM conversations WHERE bot_id = ?');
  await cancelTurns(conversations.pluck().all(id));
  return getDatabase().prepare('DELETE FROM bots WHERE id = ?').run(id).changes > 0;
}
