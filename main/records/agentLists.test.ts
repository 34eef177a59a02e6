/*
 * Runs removeFromAgents over four stored lists in a temporary database and checks that only the
 * list with exactly that entry changes.
 */
import { expect, test } from 'vitest';
import { getDatabase } from '#main/core/store/database';
import { useTemporaryUserData } from '#main/testing/userData';
import { removeFromAgents } from './agentLists';

useTemporaryUserData();

test('only the entry itself leaves the lists that hold it', () => {
  // A longer value that begins with the entry, an empty list and text that is not JSON must stay
  // as they are.
  const lists = ['["b","it\\"s","a"]', '["it\\"s longer"]', '[]', 'broken it"s'];
  const insert = getDatabase().prepare(
    "INSERT INTO bots (id, name, prompt_skill_dirs, updated_at) VALUES (?, '', ?, 't')",
  );
  for (const [id, list] of lists.entries()) insert.run(String(id), list);

  removeFromAgents('prompt_skill_dirs', 'it"s');

  const rows = getDatabase().prepare('SELECT prompt_skill_dirs, updated_at FROM bots ORDER BY id').raw().all();
  expect(rows).toEqual(['["b","a"]', ...lists.slice(1)].map((list) => [list, 't']));
});
