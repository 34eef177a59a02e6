/*
 * Checks vector, keyword and combined search against a real temporary store. Vector hits are
 * compared with a plain cosine over all vectors, so the quick selection of candidates may save
 * work but never change a result. The other tests use small documents whose scores can be worked
 * out by hand, and change the store between searches to show that results follow it.
 */
import { beforeEach, expect, test } from 'vitest';
import { getDatabase } from '#main/core/store/database';
import { addDocument } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { createCategory } from '../library/categories';
import { insertChunks } from '../library/chunks';
import { deleteKnowledgeBase } from '../library/removal';
import { searchHybrid, searchKeyword, searchSimilar } from './search';
import { findCandidates } from './vectorMemory';
import { cosineSimilarity } from './vectors';

useTemporaryUserData();
let category: string;
beforeEach(() => {
  category = createCategory({ name: '手册' }).id;
});

/**
 * A fixed start makes the numbers the same in each run of the file. The tests share the seed, so
 * running one alone gives it other vectors.
 */
let seed = 1;
function random() {
  seed = (seed * 48_271) % 2_147_483_647;
  // The seed lies between 1 and 2^31 - 2, so the result lies between -1 and 1.
  return seed / 2 ** 30 - 1;
}
const contents = (hits: { chunk: { content: string } }[]) => hits.map(({ chunk }) => chunk.content);
/**
 * The content is the vector's index, which lets a hit be matched to its vector.
 */
const add = (vectors: Float32Array[]) =>
  addDocument(
    category,
    'a',
    vectors.map((vector, index) => ({ content: String(index), vector })),
  );

// Rounding in the fifth case leaves -1, 0 and 1, so 1100 vectors share at most 27 forms and ties
// abound. In the last, 127 × 3072 pushes the query's integer limit down to 5504, where short
// vectors get 32767.
test.each<{ kind: string; dim: number; number: (place: number) => number; threshold?: number }>([
  { kind: 'scattered', dim: 37, number: random },
  { kind: 'nearly alike', dim: 64, number: (place) => Math.sin(place) + random() / 100 },
  { kind: 'ruled by one number', dim: 48, number: (place) => random() * (place ? 1 : 300) },
  { kind: 'of any magnitude', dim: 5, number: () => random() * 10 ** (random() * 20) },
  { kind: 'often equal or zero', dim: 3, number: () => Math.round(random()), threshold: -1 },
  { kind: 'long and at full swing', dim: 3072, number: () => (random() > 0.9 ? -1 : 1) * (seed % 7 ? 1 : 0.99) },
])('vectors that are $kind give the hits of the full comparison', async ({ dim, number, threshold = 0.3 }) => {
  const next = () => Float32Array.from({ length: dim }, (_, place) => number(place));
  // With the zero vector there are 1101 rows, more than the 1024 that one kernel call takes.
  const vectors = [new Float32Array(dim), ...Array.from({ length: 1100 }, next)];
  // Reversing works in place, so the expected indexes below still fit. It puts the zero vector
  // last, where the other cases have it first.
  const id = add(dim === 64 ? vectors.reverse() : vectors);
  for (const topK of [1, 5, 5, 20]) {
    const query = next();
    const expected = vectors
      .map((vector, index) => ({ chunk: { content: String(index) }, score: cosineSimilarity(query, vector) }))
      .filter(({ score }) => score >= threshold)
      .sort((a, b) => b.score - a.score);
    // Sorting is stable, so equal scores must come back in stored order, and the scores themselves
    // must match exactly.
    expect(await searchSimilar(query, [id], { topK, threshold })).toMatchObject(expected.slice(0, topK));
  }
});

test('only few of many chunks are read from the store', async () => {
  const next = () => Float32Array.from({ length: 96 }, random);
  const id = add(Array.from({ length: 2000 }, next));
  // Right hits alone would not show this, since a search that read all 2000 chunks would find them
  // too.
  expect((await findCandidates(next(), [id], 5, 0)).length).toBeLessThan(40);
});

test('a search sees the given documents as they are now, and only vectors that can be compared', async () => {
  const query = Float32Array.of(1, 0);
  const search = async (...ids: string[]) => contents(await searchSimilar(query, ids, { topK: 1 }));
  const odd = addDocument(category, 'odd', [
    { content: 'broken', vector: [Number.NaN, 0] },
    { content: 'longer', vector: [1, 0, 0] },
    { content: 'without' },
    { content: 'old', vector: [1, 1] },
  ]);
  // The search must still find this chunk, so it cannot rely on the stored dimension.
  getDatabase().exec("UPDATE vector_chunks SET embedding_dim = 0 WHERE content = 'old'");
  const best = addDocument(category, 'best', [{ content: 'best', vector: [1, 0] }]);
  expect([await search(), await search(odd), await search(odd, best)]).toEqual([[], ['old'], ['best']]);

  await deleteKnowledgeBase(best);
  expect(await search(odd, best)).toEqual(['old']);
  // Its cosine is about 0.99 against 0.71 for 'old', so it must win as soon as it is stored,
  // although this document has been searched before.
  const vector = { embedding: Float32Array.of(9, 1), model: 'm', source: 'local' };
  insertChunks(odd, [{ index: 4, content: 'new', tokenCount: 1, vector }]);
  expect(await search(odd)).toEqual(['new']);
});

// One matching word is enough and case is ignored, but 保修 does not find the longer 保修期一年. Query
// syntax counts as plain text. In the last case the 'a' does not bring up 'a zebra', while the
// word after forty others still counts.
test.each([
  { text: 'ZEBRA nothing', found: ['a zebra'] },
  { text: '保修', found: ['退货，保修。'] },
  { text: 'say"when', found: ['say "when"'] },
  { text: 'NOT * ( content:', found: [] },
  { text: ' ', found: [] },
  { text: `a ${Array.from({ length: 40 }, (_, index) => `w${index}`).join(' ')} when`, found: ['say "when"'] },
])('the words $text find $found', ({ text, found }) => {
  const chunks = ['a zebra', '退货，保修。', '保修期一年', 'say "when"'].map((content) => ({ content }));
  addDocument(category, 'not searched', chunks);
  expect(contents(searchKeyword(text, [addDocument(category, 'a', chunks)]))).toEqual(found);
});

// The cosines are 0, 1, 0.8 and 0.6. The third chunk leads neither list but stands in both, which
// puts it first; the first is found by its word alone.
test('places in both lists decide, and a chunk found both ways keeps its cosine', async () => {
  const id = addDocument(category, 'a', [
    { content: 'xq7 xq7 word', vector: [0, 1] },
    { content: 'by meaning', vector: [1, 0] },
    { content: 'both, and much else beside xq7', vector: [4, 3] },
    { content: 'near', vector: [3, 4] },
    ...Array.from({ length: 30 }, () => ({ content: 'neither', vector: [0, 1] })),
  ]);
  const hits = await searchHybrid({ embedding: Float32Array.of(1, 0), text: 'xq7' }, [id]);
  expect(contents(hits)).toEqual(['both, and much else beside xq7', 'by meaning', 'xq7 xq7 word', 'near']);
  expect(hits[0]?.score).toBeCloseTo(0.8);
});
