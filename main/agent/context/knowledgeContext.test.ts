/*
 * Stores one huge text under a vector that equals the question's, and reads what retrieveKnowledge
 * tells of it.
 */
import { expect, test } from 'vitest';
import { createCategory } from '#main/knowledge/library/categories';
import { addDocument, useEmbeddingService } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { retrieveKnowledge } from './knowledgeContext';

useTemporaryUserData();
useEmbeddingService(() => [1, 0]);

test('of a picture that was once stored as text, the model is told the beginning', async () => {
  const { id } = createCategory({ name: '手册' });
  addDocument(id, '笔记', [{ content: `图${'iVBO'.repeat(300_000)}`, vector: [1, 0] }]);
  const told = await retrieveKnowledge([id], '问', [], new AbortController().signal);
  // The first character and 2,999 more make 3,000, and the dots show that the text was cut.
  expect(told).toMatch(/来源: 笔记\)\n图.{2999}\.\.\.\n/);
});
