// A knowledge base for tests: documents with given chunks, and an embedding service of the test's own.
import type { IncomingHttpHeaders } from 'node:http';
import { afterAll, beforeAll, beforeEach } from 'vitest';
import type { DocumentStatus } from '#common/records/knowledge';
import { getDatabase } from '#main/core/store/database';
import { setSetting } from '#main/core/store/settings';
import { insertChunks } from '#main/knowledge/library/chunks';
import { createKnowledgeBase, markProcessed, markProcessing } from '#main/knowledge/library/documents';
import { readJson, sendJson, startServer, type TestServer } from './httpServer';

/** `path` is the document's name too. Answers its id. */
export function addDocument(
  categoryId: string,
  path: string,
  chunks: { content: string; vector?: ArrayLike<number> }[] = [],
  status: DocumentStatus = 'ready',
): string {
  const { id } = createKnowledgeBase({ category_id: categoryId, name: path, file_path: path, file_type: 'txt' });
  const inputs = chunks.map(({ content, vector }, index) => ({
    index,
    content,
    tokenCount: 1,
    vector: vector && { embedding: Float32Array.from(vector), model: 'text-embedding-3-small', source: 'local' },
  }));
  insertChunks(id, inputs);
  markProcessing(id);
  markProcessed(id, status, chunks.length);
  return id;
}

/** How many chunks and how many full-text rows the store holds. */
export function countChunkRows(): number[] {
  const count = (table: string) => getDatabase().prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get() as number;
  return ['vector_chunks', 'vector_chunks_fts'].map(count);
}

interface Request {
  url?: string;
  headers: IncomingHttpHeaders;
  body: { model: string; input: string[] };
}
type Answer = { status: number; body?: unknown; retryAfter?: string } | undefined;

/** Starts a service and sets it as the user's own before each test. */
export function useEmbeddingService(vectorOf: (text: string) => number[] = (text) => [1, text.length]) {
  let server: TestServer;
  const service = {
    url: '',
    requests: [] as Request[],
    inputs: () => service.requests.map(({ body }) => body.input),
    /** Takes the number of the request, from 1. Where it answers nothing, the vectors are sent. */
    answer: (_: number): Answer | Promise<Answer> => undefined,
  };
  beforeAll(async () => {
    server = await startServer(async (request, response) => {
      const body = await readJson<Request['body']>(request).catch(() => ({ model: '', input: [] }));
      const special = await service.answer(service.requests.push({ url: request.url, headers: request.headers, body }));
      if (special?.retryAfter) response.setHeader('Retry-After', special.retryAfter);
      if (special) return sendJson(response, special.status, special.body ?? {});
      sendJson(response, 200, { data: body.input.map((text, index) => ({ index, embedding: vectorOf(text) })) });
    });
    service.url = server.url;
  });
  beforeEach(() => {
    service.requests = [];
    service.answer = () => undefined;
    setSetting('vector_api_base', service.url);
  });
  afterAll(() => server.stop());
  return service;
}
