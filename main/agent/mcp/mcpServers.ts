// The MCP servers that the user set up. Their environment often holds keys, so it is stored encrypted.
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { McpServer, McpServerInput, McpServerUpdate } from '#common/records/mcpServer';
import { encryptSecret, isEncrypted, readSecret } from '#main/core/secrets';
import { parseColumn, toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';

/**
 * A row as the database returns it: args, env and tools are JSON text, env is normally encrypted
 * on top, and enabled is a number.
 */
interface StoredServer {
  id: string;
  name: string;
  command: string;
  args: string;
  env: string;
  enabled: number;
  tools: string;
  created_at: string;
}

/**
 * The parsed fields come after the spread row, so they replace the raw columns of the same names.
 */
function toServer(row: StoredServer): McpServer {
  return {
    ...row,
    args: parseColumn(row.args, []),
    env: parseColumn(readSecret(row.env), {}),
    enabled: row.enabled !== 0,
    tools: parseColumn(row.tools, []),
  };
}

/**
 * Rows created in the same millisecond share created_at, so rowid puts the later one first.
 */
export function listMcpServers(): McpServer[] {
  return getDatabase()
    .prepare<[], StoredServer>('SELECT * FROM mcp_servers ORDER BY created_at DESC, rowid DESC')
    .all()
    .map(toServer);
}

function getRow(id: string): StoredServer | undefined {
  return getDatabase().prepare<[string], StoredServer>('SELECT * FROM mcp_servers WHERE id = ?').get(id);
}

export function getMcpServer(id: string): McpServer | null {
  const row = getRow(id);
  return row ? toServer(row) : null;
}

/**
 * The insert leaves out enabled and tools, so the database fills them in, and the row is read back
 * to return them too.
 */
export function createMcpServer({ name, command, args = [], env = {} }: McpServerInput): McpServer {
  const id = randomUUID();
  getDatabase()
    .prepare('INSERT INTO mcp_servers (id, name, command, args, env, created_at) VALUES (?, ?, ?, ?, ?, ?)')
    .run(id, name, command, JSON.stringify(args), encryptSecret(JSON.stringify(env)), new Date().toISOString());
  return getMcpServer(id) as McpServer;
}

/** Whether the change makes it another program, of which nothing is known yet. */
export function changesProgram(server: McpServer, data: McpServerUpdate): boolean {
  // A field that is null or absent counts as unchanged, and equality is by content: a fresh array
  // with the same args gives false, as does a new name alone.
  return (['command', 'args', 'env'] as const).some(
    (key) => data[key] != null && !isDeepStrictEqual(data[key], server[key]),
  );
}

export function updateMcpServer(id: string, data: McpServerUpdate): McpServer | null {
  const stored = getRow(id);
  if (!stored) return null;
  // Without a new environment the stored text stays, even one that cannot be decrypted here.
  const keptEnv = isEncrypted(stored.env) ? stored.env : encryptSecret(stored.env);
  // A list that was passed in wins, even an empty one. Otherwise a change of command gives [],
  // which clears the tools of the former program, while a mere renaming gives undefined, which
  // keeps them.
  const tools = data.tools ?? (changesProgram(toServer(stored), data) ? [] : undefined);
  // A null parameter makes coalesce keep the column. The env needs no coalesce because keptEnv
  // supplies a value.
  getDatabase()
    .prepare(
      `UPDATE mcp_servers SET name = coalesce(?, name), command = coalesce(?, command), args = coalesce(?, args),
       env = ?, enabled = coalesce(?, enabled), tools = coalesce(?, tools) WHERE id = ?`,
    )
    .run(
      data.name,
      data.command,
      data.args && JSON.stringify(data.args),
      data.env ? encryptSecret(JSON.stringify(data.env)) : keptEnv,
      data.enabled == null ? null : toFlag(data.enabled),
      tools && JSON.stringify(tools),
      id,
    );
  return getMcpServer(id);
}

export function deleteMcpRecord(id: string): boolean {
  return getDatabase().prepare('DELETE FROM mcp_servers WHERE id = ?').run(id).changes > 0;
}
