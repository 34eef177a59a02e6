/*
 * Times two things on a temporary store: opening a database that already exists, beside a bare
 * better-sqlite3 connection to the same file, and reading one conversation, first alone and then
 * among 200,000 messages. Each run calls useTemporaryStore before it touches the database, as that
 * names the folder to use. The results are medians in milliseconds, and the aims are text that
 * nothing here enforces.
 */
import Database from 'better-sqlite3';
import { closeDatabase, getDatabase, getDatabasePath } from '#main/core/store/database';
import { getMessages } from '#main/records/messages';
import { medianTime, useTemporaryStore } from '../tools';

const MESSAGES = 200_000;
const CONVERSATION_LENGTH = 100;

/** Writes conversations side by side, so that the messages of one lie scattered over the file. */
function writeConversations(count: number) {
  const database = getDatabase();
  const addMessage = database.prepare(
    "INSERT INTO messages (id, conversation_id, role, content, created_at) VALUES (?, ?, 'user', ?, ?)",
  );
  // One transaction for all rows, as a commit for each of 200,000 messages would take far longer.
  database.transaction(() => {
    // The ids begin at 0 in every call, so removing the bots has to take the conversations and
    // messages of the call before with it.
    database.exec("DELETE FROM bots; INSERT INTO bots (id, name) VALUES ('bot', '')");
    const addConversation = database.prepare("INSERT INTO conversations (id, bot_id) VALUES (?, 'bot')");
    for (let index = 0; index < count; index++) addConversation.run(String(index));
    for (let index = 0; index < count * CONVERSATION_LENGTH; index++) {
      const time = new Date(index * 1000).toISOString();
      // With 2,000 conversations, conversation 0 gets messages 0, 2000, 4000 and so on, 100 in
      // all.
      addMessage.run(String(index), String(index % count), '一段普通长度的回答。'.repeat(40), time);
    }
  })();
}

export const measurements = [
  {
    name: 'opening a current store',
    async run() {
      useTemporaryStore();
      // Creates the store outside the timing, so that the rounds open one that is complete.
      getDatabase();
      const value = medianTime(21, () => {
        closeDatabase();
        getDatabase();
      });
      const path = getDatabasePath();
      closeDatabase();
      let bare = new Database(path);
      const reference = medianTime(21, () => {
        bare.close();
        bare = new Database(path);
        // SQLite reads the file only when a statement needs it, so a bare open without a query
        // would cost next to nothing.
        bare.prepare('SELECT count(*) FROM settings').get();
      });
      bare.close();
      return { value, reference, unit: 'ms', aim: 'at most 50 ms more' };
    },
  },
  {
    name: `one conversation among ${MESSAGES} messages`,
    async run() {
      useTemporaryStore();
      writeConversations(1);
      const reference = medianTime(301, () => getMessages('0'));
      writeConversations(MESSAGES / CONVERSATION_LENGTH);
      const value = medianTime(301, () => getMessages('0'));
      return { value, reference, unit: 'ms', aim: 'at most 2 times' };
    },
  },
];
