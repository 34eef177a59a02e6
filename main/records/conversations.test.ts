/*
 * Checks how conversations and messages are ordered, which title wins, and what a deletion leaves
 * behind, using a database and folders in a temporary data directory. Each test gets a bot of its
 * own, which owns the conversations made there. The clock stands still until a test moves it, so
 * rows written together share a timestamp and the tie-breaking by rowid is put to the test as
 * well.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '#main/testing/userData';
import { createBot, deleteBot } from './bots';
import {
  createConversation,
  deleteConversation,
  getConversation,
  listConversations,
  updateAutomaticTitle,
  updateConversationModel,
  updateConversationTitle,
  workspacePath,
} from './conversations';
import { addMessage, getMessages } from './messages';
import { provideTurnCancel } from './turns';

const dataDir = useTemporaryUserData();
let botId: string;

beforeEach(() => {
  // Timers stay real, so the awaited deletions are not held up by a clock that nobody advances.
  vi.useFakeTimers({ toFake: ['Date'] });
  botId = createBot({ name: '助手' }).id;
});
afterEach(() => vi.useRealTimers());

function later() {
  // Without this second, two writes would carry the same updated_at and the rowid would decide
  // their order instead of the write under test.
  vi.setSystemTime(Date.now() + 1000);
}

test('a conversation rises with a message or a title, not with another model', () => {
  const [first, second] = [createConversation(botId, ''), createConversation(botId, '二', { provider_id: 'p' })];
  expect(first).toMatchObject({ title: 'New Chat', active_model_provider_id: '', active_image_model_id: '' });
  expect(second).toMatchObject({ title: '二', active_model_provider_id: 'p', active_model_id: '' });
  const order = () => listConversations(botId).map(({ id }) => id);
  // Both rows have one updated_at, so the higher rowid, that of the later insert, comes first.
  expect(order()).toEqual([second.id, first.id]);
  later();
  // A second has passed, yet the order holds, because a change of model leaves updated_at alone.
  updateConversationModel(first.id, 'cloud:default', 'm');
  expect(order()).toEqual([second.id, first.id]);
  addMessage({ conversation_id: first.id, role: 'user', content: '你好' });
  expect(order()).toEqual([first.id, second.id]);
  later();
  updateConversationTitle(second.id, '新名');
  expect(order()).toEqual([second.id, first.id]);
});

test('an automatic title never replaces the one that the user chose', () => {
  const { id } = createConversation(botId);
  expect(updateAutomaticTitle(id, '自动')).toBe(true);
  updateConversationTitle(id, '我的');
  // title_by_user is 1 by now, so the update matches no row.
  expect(updateAutomaticTitle(id, '自动二')).toBe(false);
  expect(getConversation(id)?.title).toBe('我的');
});

test('messages of one millisecond keep their order and their lists', () => {
  const { id } = createConversation(botId);
  const call = { id: 'call', type: 'function' as const, function: { name: 'f', arguments: '{}' } };
  const added = [
    addMessage({ conversation_id: id, role: 'assistant', content: '', tool_calls: [call] }),
    ...Array.from({ length: 9 }, (_, index) =>
      addMessage({ conversation_id: id, role: 'tool', content: String(index), tool_call_id: 'call' }),
    ),
  ];
  // All ten share one created_at, so the rowid alone keeps them in order; equality also shows that
  // tool_calls survives its way through JSON.
  expect(getMessages(id)).toEqual(added);
  expect(() => addMessage({ conversation_id: id, role: 'user' } as never)).toThrow('NOT NULL');
  expect(() => addMessage({ conversation_id: 'none', role: 'user', content: '' })).toThrow('FOREIGN KEY');
});

test('messages keep their order when the clock is set back', () => {
  const { id } = createConversation(botId);
  const add = (content: string) => addMessage({ conversation_id: id, role: 'user', content });
  add('一');
  // One hour back, the second message would sort first by its own time. It takes over the
  // created_at of the first instead, and the rowid then puts it second.
  vi.setSystemTime(Date.now() - 3_600_000);
  add('二');
  expect(getMessages(id).map(({ content }) => content)).toEqual(['一', '二']);
});

test('deleting ends the running turns first and removes a conversation with its folder', async () => {
  const [first, second, third] = [createConversation(botId), createConversation(botId), createConversation(botId)];
  const cancelled: string[] = [];
  provideTurnCancel(async (ids) => {
    // An id is noted only while its row still exists, so the final list proves that cancelling
    // came before deleting.
    for (const id of ids) if (getConversation(id)) cancelled.push(id);
  });

  writeFileSync(join(workspacePath(first.id), 'note.txt'), '');
  expect(await deleteConversation(first.id)).toBe(true);
  expect(existsSync(workspacePath(first.id))).toBe(false);
  // With the folder already gone, the deleted row alone must make the result true.
  rmSync(workspacePath(second.id), { recursive: true });
  expect(await deleteConversation(second.id)).toBe(true);

  addMessage({ conversation_id: third.id, role: 'user', content: '你好' });
  // Deleting the bot takes the messages along and cancels the turns too, but leaves the
  // conversation's folder in place.
  expect(await deleteBot(botId)).toBe(true);
  expect(getMessages(third.id)).toEqual([]);
  expect(existsSync(workspacePath(third.id))).toBe(true);
  expect(cancelled).toEqual([first.id, second.id, third.id]);
});

// As plain path parts, '' and '.' would mean the workspaces folder itself and '..' the whole data
// directory, so a recursive removal would take far more than one conversation.
test.each(['', '.', '..', '../workspaces', 'a/b'])('the id "%s" names no folder to remove', async (id) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await deleteConversation(id)).toBe(false);
  expect(existsSync(join(dataDir, 'workspaces'))).toBe(true);
});
