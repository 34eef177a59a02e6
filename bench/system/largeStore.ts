// The store of somebody who has worked with the application for years.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';

const PICTURES = 100_000;
const DOCUMENTS = 500;
const CHUNKS = 50_000;
const VIDEOS = 1000;
const DIM = 1536;

/** Rows whose `n` counts from 1 */
const counting = (count: number) =>
  `(WITH RECURSIVE up(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM up WHERE n < ${count}) SELECT n FROM up)`;

/** Fills the store of an installation that has been started before. Every picture is in history and gallery. */
export function fillLargeStore(userData: string) {
  // A single empty file stands for the videos; the rows of all 1000 point to it.
  writeFileSync(join(userData, 'video.mp4'), '');
  // One random vector of 1536 × 4 = 6144 bytes is shared by all the chunks, which makes about 307
  // MB of embeddings.
  const vector = Buffer.from(new Float32Array(DIM).map(() => Math.random() - 0.5).buffer);
  // The tables come from the application's first start. Without this option a wrong path would
  // yield a new, empty database.
  const store = new Database(join(userData, 'trellisk.db'), { fileMustExist: true });
  // The order matters, as later statements select from earlier tables. Chunks are dealt out by
  // integer division, 100 to a document: n = 250 gives document 249 / 100 + 1 = 3 and index 49.
  // Turning the digit 0 into a space breaks the random hex into words for the full-text index.
  store.exec(`
    BEGIN;
    INSERT INTO image_sessions (id) VALUES ('all');
    INSERT INTO image_generations (id, session_id, prompt, result_path, status)
      SELECT n, 'all', hex(randomblob(100)), 'images/' || n || '.png', 'done' FROM ${counting(PICTURES)};
    INSERT INTO gallery_items (id, category_id, name, file_path)
      SELECT id, '__sys_creation__', id || '.png', result_path FROM image_generations;
    INSERT INTO kb_categories (id, name) VALUES ('all', 'all');
    INSERT INTO knowledge_bases (id, category_id, name, chunk_count, status)
      SELECT n, 'all', n, ${CHUNKS / DOCUMENTS}, 'ready' FROM ${counting(DOCUMENTS)};
    INSERT INTO vector_chunks (id, knowledge_base_id, chunk_index, content, embedding, embedding_model, embedding_dim)
      SELECT n, (n - 1) / ${CHUNKS / DOCUMENTS} + 1, (n - 1) % ${CHUNKS / DOCUMENTS},
        replace(hex(randomblob(400)), '0', ' '), x'${vector.toString('hex')}', 'm', ${DIM} FROM ${counting(CHUNKS)};
    INSERT INTO vector_chunks_fts (chunk_id, knowledge_base_id, content)
      SELECT id, knowledge_base_id, content FROM vector_chunks;
    INSERT INTO video_generations (id, cloud_task_id, status, download_status, local_path)
      SELECT n, n, 'completed', 'downloaded', 'video.mp4' FROM ${counting(VIDEOS)};
    COMMIT`);
  store.close();
}
