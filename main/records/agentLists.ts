import { getDatabase } from '#main/core/store/database';

/** Agents name these by id, in lists that no foreign key keeps right. */
export type AgentList = 'skill_ids' | 'mcp_ids' | 'prompt_skill_dirs' | 'kb_category_ids';

/** Takes an entry out of every agent's list and changes nothing else there. */
export function removeFromAgents(list: AgentList, entry: string): void {
  getDatabase()
    .prepare(
      `UPDATE bots SET ${list} = (SELECT json_group_array(value) FROM json_each(${list}) WHERE value <> @entry)
       WHERE CASE WHEN json_valid(${list}) THEN @entry IN (SELECT value FROM json_each(${list})) END`,
    )
    .run({ entry });
}
