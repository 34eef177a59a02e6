// Fails when a database is damaged. Reading all of it would hold up everybody, so it has a thread of its own.
import { workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';

const database = new Database(workerData, { readonly: true });
try {
  const finding = database.pragma('quick_check(1)', { simple: true });
  if (finding !== 'ok') throw new Error(String(finding).split('\n').at(-1)); // the first line names the database
} finally {
  database.close();
}
