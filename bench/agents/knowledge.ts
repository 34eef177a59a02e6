// The measurements build on each other: the first fills the store, and the removal empties it.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { getDatabase } from '#main/core/store/database';
import { setSetting } from '#main/core/store/settings';
import { insertChunks } from '#main/knowledge/library/chunks';
import { knowledgeOperations as knowledge, vectorizeOperations as vectorize } from '#main/knowledge/operations';
import { searchKeyword, searchSimilar } from '#main/knowledge/search/search';
import { forgetVectors, withVectorsOf } from '#main/knowledge/search/vectorMemory';
import { readJson, sendJson, startServer } from '#main/testing/httpServer';
import { createTestWindow } from '#main/testing/window';
import { durationOf, longestBlock, median, medianTime, useTemporaryStore } from '../tools';

/**
 * The number of chunks has to be a multiple of this, as each document gets an equal share: 50,000
 * / 500 = 100.
 */
const DOCUMENTS = 500;
const CHUNKS = 50_000;
const DIM = 1536;
const NO_BLOCK = { reference: 0, unit: 'ms', aim: 'at most 500 ms' };

const randomVector = () => new Float32Array(DIM).map(() => Math.random() - 0.5);
/** Of 20,000 words a few are very common, as in a real text. */
const words = (count: number) =>
  Array.from({ length: count }, () => `w${Math.floor(20_000 ** Math.random())}x`).join(' ');
const newCategory = () => knowledge.createCategory({ name: '' }).id;
const addDocument = (category_id: string, file_path = '') =>
  knowledge.create({ category_id, name: '', file_path, file_type: '' }).id;

/**
 * Filled once and then shared by the measurements. The ids stay here even after the category is
 * removed, so a measurement that needs the chunks has to come before the removal.
 */
let library: { category: string; ids: string[] } | undefined;

function fillLibrary() {
  useTemporaryStore();
  const category = newCategory();
  const ids = Array.from({ length: DOCUMENTS }, () => addDocument(category));
  for (const id of ids) {
    const chunks = Array.from({ length: CHUNKS / DOCUMENTS }, (_, index) => ({
      index,
      content: words(130),
      tokenCount: 500,
      vector: { embedding: randomVector(), model: 'm', source: 'local' },
    }));
    insertChunks(id, chunks);
  }
  return { category, ids };
}

function getLibrary() {
  library ??= fillLibrary();
  return library;
}

/**
 * The rows are fetched one at a time and reduced to the bare blob, so a pass over the table never
 * holds all vectors at once.
 */
const storedVectors = () => getDatabase().prepare<[], Buffer>('SELECT embedding FROM vector_chunks').pluck().iterate();

/** What JavaScript and WebAssembly hold once the garbage is gone */
async function heldBytes(): Promise<number> {
  // The flag makes `gc` available in contexts created from now on, which is why it's fetched from
  // a new one. The pauses between the rounds let clean-up callbacks run, and these may free more
  // for the next round.
  setFlagsFromString('--expose-gc');
  for (let round = 0; round < 3; round++) {
    runInNewContext('gc')();
    await setImmediate();
  }
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}

function plainLoop(all: Float32Array, query: Float32Array): number {
  let best = 0;
  // The vectors lie end to end, so each step of `DIM` numbers reaches the next one. The loop keeps
  // the largest dot product, as the plainest search possible.
  for (let start = 0; start < all.length; start += DIM) {
    let sum = 0;
    for (let index = 0; index < DIM; index++) sum += (all[start + index] as number) * (query[index] as number);
    best = Math.max(best, sum);
  }
  return best;
}

export const measurements = [
  {
    name: `the memory of ${CHUNKS} vectors`,
    async run() {
      const { ids } = getLibrary();
      const before = await heldBytes();
      // The callback does nothing: loading is the point, and what stays in memory afterwards is
      // the difference. The reference allows one byte per dimension, 50,000 × 1536 = 76.8 MB.
      await withVectorsOf(ids, () => {});
      const value = ((await heldBytes()) - before) / 1e6;
      return { value, reference: (CHUNKS * DIM) / 1e6, unit: 'MB', aim: 'at most 1.5 times' };
    },
  },
  {
    name: `${CHUNKS} vectors ready in memory after a start`,
    async run() {
      const { ids } = getLibrary();
      // An earlier measurement may have left the vectors in memory, and then nothing would be
      // loaded here.
      forgetVectors();
      const value = await durationOf(() => withVectorsOf(ids, () => {}));
      const reference = medianTime(1, () => {
        // The empty loop still reads every blob from the database, which is the least that loading
        // can cost.
        for (const _ of storedVectors());
      });
      return { value, reference, unit: 'ms', aim: 'at most 3 times' };
    },
  },
  {
    name: `a vector search over ${CHUNKS} chunks`,
    async run() {
      const { ids } = getLibrary();
      const all = new Float32Array(CHUNKS * DIM);
      let row = 0;
      // The copy goes through a view of bytes, because setting a blob on the `Float32Array` would
      // turn each single byte into a number. A vector takes 1536 × 4 = 6144 bytes, so row 2 starts
      // at byte 12,288.
      for (const blob of storedVectors()) new Uint8Array(all.buffer).set(blob, row++ * DIM * 4);
      const queries = Array.from({ length: 21 }, randomVector);
      const times: number[] = [];
      for (const query of queries) times.push(await durationOf(() => searchSimilar(query, ids, { threshold: 0 })));
      // The plain loop gets the same queries over the same vectors, already in memory, so the two
      // medians differ only in the way of searching.
      const reference = median(queries.map((query) => medianTime(1, () => plainLoop(all, query))));
      return { value: median(times), reference, unit: 'ms', aim: 'at most a quarter' };
    },
  },
  {
    name: `a keyword search for 32 words, common ones among them, in ${CHUNKS} chunks`,
    run: () => ({ value: medianTime(3, () => searchKeyword(words(32), getLibrary().ids)), ...NO_BLOCK }),
  },
  {
    name: 'statistics and comparison report together',
    run() {
      // Called ahead of the clock, so that filling the library can't count as part of the
      // statistics.
      getLibrary();
      const value = medianTime(5, () => [vectorize.stats(), vectorize.checkModelMismatch()]);
      return { value, reference: 0, unit: 'ms', aim: 'at most 100 ms' };
    },
  },
  {
    name: 'the longest block while 10 MB of text are vectorised',
    async run() {
      const path = join(useTemporaryStore(), 'long.txt');
      writeFileSync(path, Array.from({ length: 20_000 }, () => words(100)).join('\n\n'));
      // One vector answers every input, so the server, which shares this thread, spends no time on
      // making new ones.
      const embedding = [...randomVector()];
      const server = await startServer(async (request, response) => {
        const { input } = await readJson<{ input: string[] }>(request);
        sendJson(response, 200, { data: input.map((_, index) => ({ index, embedding })) });
      });
      setSetting('vector_api_base', server.url);
      const id = addDocument(getLibrary().category, path);
      const value = await longestBlock(() => vectorize.document(createTestWindow(), id));
      // The extra document is deleted again, outside the measured block, so it adds nothing to the
      // later removal of the category.
      await knowledge.delete(id);
      server.stop();
      return { value, ...NO_BLOCK };
    },
  },
  {
    name: `the longest block while ${CHUNKS} chunks are removed`,
    run: async () => ({
      value: await longestBlock(() => knowledge.deleteCategory(getLibrary().category)),
      ...NO_BLOCK,
    }),
  },
  {
    name: 'the longest block while a folder of 10,000 files is synced twice and unbound',
    async run() {
      const folder = join(useTemporaryStore(), 'documents');
      mkdirSync(folder);
      for (let index = 0; index < 10_000; index++) writeFileSync(join(folder, `${index}.md`), '');
      const category = newCategory();
      knowledge.bindFolder(category, folder);
      // The first sync meets 10,000 new files, the second the same files unchanged. The value is
      // the longest block over both and the unbinding.
      const value = await longestBlock(async () => {
        await knowledge.sync(category);
        await knowledge.sync(category);
        await knowledge.unbindFolder(category, folder);
      });
      return { value, ...NO_BLOCK };
    },
  },
];
