import { checkEmbeddingModelMismatch, getChunkCountByKnowledgeBaseId, getVectorStatsForUI } from './statistics';

export const vectorizeOperations = {
  stats: getVectorStatsForUI,
  chunkCount: getChunkCountByKnowledgeBaseId,
  checkModelMismatch: checkEmbeddingModelMismatch,
};
