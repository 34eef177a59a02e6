// The knowledge base as pages and back end both see it.

export interface KbCategory {
  id: string;
  name: string;
  description: string;
  /** The bound folders, in the order of binding and as the user picked them */
  watch_paths: string[];
  created_at: string;
}

export interface KbCategoryInput {
  name: string;
  description?: string;
}

/** Only "ready" documents are searched; runs take those that are "pending" or "error", and complete the others. */
export type DocumentStatus = 'pending' | 'processing' | 'ready' | 'unvectorizable' | 'error';

/** One document: a local file that is to be searchable. */
export interface KnowledgeBase {
  id: string;
  category_id: string;
  name: string;
  file_path: string;
  file_type: string;
  chunk_count: number;
  status: DocumentStatus;
  created_at: string;
}

export type KnowledgeBaseInput = Pick<KnowledgeBase, 'category_id' | 'name' | 'file_path' | 'file_type'>;

/** What a bound folder brings in. Spreadsheets can be read too, but are added by hand. */
export const SUPPORTED_EXTENSIONS = ['txt', 'md', 'pdf', 'doc', 'docx', 'json', 'csv'];

export interface KbSyncResult {
  added: number;
  removed: number;
  modified: number;
}

export type EmbeddingSource = 'cloud' | 'local';

export type EmbeddingUnavailableCode = 'NO_CLOUD_MODEL' | 'NOT_CONFIGURED' | 'UNAUTHORIZED' | 'INSUFFICIENT_BALANCE';

export interface VectorizeProgress {
  knowledgeBaseId: string;
  status: 'chunking' | 'embedding' | 'skipped' | 'done' | 'error';
  /** Chunks handled so far; for an error, those that got a vector */
  current: number;
  total: number;
  message: string;
  errorCode?: EmbeddingUnavailableCode | 'NO_EXTRACTABLE_TEXT' | 'GENERIC';
}

export interface DocumentVectorizeResult {
  chunkCount: number;
  embeddedCount: number;
}

/** Counts of documents; one without text counts as processed. */
export interface VectorizeRunResult {
  processed: number;
  failed: number;
}

/** How the stored vectors compare with those that would be made now. */
export interface EmbeddingMismatchReport {
  mismatch: boolean;
  reason: 'empty' | 'config_error' | 'multiple_models' | 'model_changed' | 'consistent';
  current?: { model: string; source: EmbeddingSource };
  /** The stored kinds of vectors, largest group first */
  legacy?: { model: string; dim: number; source: string; chunk_count: number }[];
  /** Chunks that have a vector */
  totalChunks: number;
}

export interface VectorCategoryStats {
  category_id: string;
  category_name: string;
  total_docs: number;
  pending_docs: number;
  ready_docs: number;
  unvectorizable_docs: number;
  error_docs: number;
  total_chunks: number;
  embedded_chunks: number;
  total_tokens: number;
}
