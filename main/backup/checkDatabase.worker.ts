// Fails when a database is damaged. Reading all of it would hold up everybody, so it has a thread of its own.
import { workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';

const database = new Database(workerData, { readonly: true });
try {
  const finding = database.pragma('quick_check(1)', { simple: true });
  // The first line of a finding names the database.
  if (finding !== 'ok') throw new Database.SqliteError(String(finding).split('\n').at(-1) ?? '', 'SQLITE_CORRUPT');
} catch (error) {
  const { message, code } = error as InstanceType<typeof Database.SqliteError>;
  throw Object.assign(new Error(message), { code }); // one of another class reaches the other thread without its message
} finally {
  database.close();
}
