// What agents use of the knowledge base. Until one is provided, every use fails with a text for model and user.

export interface KnowledgeCategory {
  id: string;
  name: string;
}

export interface KnowledgeDocument {
  id: string;
  name: string;
  /** Only "ready" documents can be searched. */
  status: string;
}

export interface KnowledgeHit {
  chunk: { id: string; knowledge_base_id: string; content: string };
  score: number;
}

interface Cancellable {
  signal?: AbortSignal;
}

export interface KnowledgeService {
  /** Newest first, like the documents. */
  listCategories(): KnowledgeCategory[];
  listKnowledgeBases(categoryId: string): KnowledgeDocument[];
  embedText(text: string, options: Cancellable): Promise<{ embedding: number[] }>;
  embedBatch(
    texts: string[],
    config: undefined,
    options: Cancellable,
  ): Promise<{ embeddings: { embedding: number[] }[] }>;
  cosineSimilarity(a: number[], b: number[]): number;
  searchHybrid(
    embedding: number[],
    text: string,
    documentIds: string[],
    topK: number,
    threshold: number,
  ): KnowledgeHit[];
  /** Failures are results that the model can read. */
  executeKbTool(
    name: string,
    args: Record<string, unknown>,
    context: { kbCategoryIds: string[] },
    signal?: AbortSignal,
  ): Promise<unknown>;
}

const UNAVAILABLE = '知识库检索暂时不可用';
const fail = (): never => {
  throw new Error(UNAVAILABLE);
};

let service: KnowledgeService = {
  listCategories: fail,
  listKnowledgeBases: fail,
  embedText: async () => fail(),
  embedBatch: async () => fail(),
  cosineSimilarity: fail,
  searchHybrid: fail,
  executeKbTool: async () => ({ error: UNAVAILABLE }),
};

export function provideKnowledge(provided: KnowledgeService): void {
  service = provided;
}

export function getKnowledge(): KnowledgeService {
  return service;
}
