/*
 * Gathers the functions of the knowledge base into two tables of operations, one for categories
 * and documents, one for turning them into vectors. Nothing is computed here: the entries refer
 * straight to functions of the library, the runs and the statistics, so a new signature there
 * changes the operation as well. What starts or resets vectorizing is wrapped in `withWindow`,
 * while mere questions about its state are not.
 */
import { withWindow } from '#common/protocol/operations';
import { bindFolder, createCategory, getCategory, listCategories, updateCategory } from './library/categories';
import {
  createKnowledgeBase,
  getKnowledgeBase,
  listKnowledgeBases,
  listKnowledgeBasesPaged,
} from './library/documents';
import { deleteCategory, deleteKnowledgeBase, unbindFolder } from './library/removal';
import { syncCategory } from './library/sync';
import { reembedAll, resetAndVectorizeCategory, vectorizeAll, vectorizeCategory, vectorizeDocument } from './runs/runs';
import { checkEmbeddingModelMismatch, getChunkCountByKnowledgeBaseId, getVectorStatsForUI } from './statistics';

/**
 * `delete` answers false when no row went, for instance because the id is unknown.
 */
export const knowledgeOperations = {
  listCategories,
  getCategory,
  createCategory,
  updateCategory,
  deleteCategory,
  list: listKnowledgeBases,
  listPaged: listKnowledgeBasesPaged,
  get: getKnowledgeBase,
  create: createKnowledgeBase,
  delete: deleteKnowledgeBase,
  bindFolder,
  unbindFolder,
  sync: syncCategory,
};

export const vectorizeOperations = {
  document: withWindow(vectorizeDocument),
  category: withWindow(vectorizeCategory),
  resetCategory: withWindow(resetAndVectorizeCategory),
  all: withWindow(vectorizeAll),
  reembedAll: withWindow(reembedAll),
  stats: getVectorStatsForUI,
  chunkCount: getChunkCountByKnowledgeBaseId,
  checkModelMismatch: checkEmbeddingModelMismatch,
};
