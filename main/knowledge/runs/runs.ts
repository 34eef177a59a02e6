// The runs that a page can start. They go one after the other, and so do the documents of each.
import { setImmediate } from 'node:timers/promises';
import type { AskingWindow } from '#common/protocol/operations';
import { oneAtATime } from '#common/queues';
import type { DocumentVectorizeResult, VectorizeRunResult } from '#common/records/knowledge';
import { loginSignal } from '#main/cloud/cloudLogin';
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { type EmbeddingConfig, EmbeddingUnavailableError, embedBatch, getEmbeddingConfig } from '../embedding';
import { createRemover, removeVectors } from '../library/chunks';
import { getKnowledgeBase, listDocumentIds, type Scope } from '../library/documents';
import { FILES_AT_ONCE, statsOf } from '../library/folders';
import { resetDocuments } from '../library/removal';
import { hasCurrentVectors, listIncomplete } from '../statistics';
import { runDocument } from './documentRun';
import { createPatience, type Patience } from './patience';
import { progressOf } from './progress';

/**
 * Built when the run's turn comes and spread into the options of runDocument, so the documents of
 * a run share one signal and one patience.
 */
interface Run {
  window: AskingWindow;
  /** A run ends with the login that ordered it. The documents that it has not begun wait for the next one. */
  login: AbortSignal;
  patience: Patience;
}

/**
 * One queue for the whole module: single documents, categories and full runs wait for each other
 * here.
 */
const inLine = oneAtATime();

function queueRun<Result>(window: AskingWindow, work: (run: Run) => Promise<Result>): Promise<Result> {
  // Taken when the run is ordered, not when its turn comes. A run whose login ends while it waits
  // in line is thus refused below instead of going on under a later login.
  const login = loginSignal();
  return inLine(() => {
    if (login.aborted) throw new Error('Cloud login required');
    return work({ window, login, patience: createPatience(login) });
  });
}

export function vectorizeDocument(window: AskingWindow, id: string): Promise<DocumentVectorizeResult> {
  return queueRun(window, (run) => runDocument(id, { ...run, removeOld: createRemover([id]) }));
}

export const vectorizeCategory = (window: AskingWindow, categoryId: string) => runWaiting(window, { categoryId });
export const vectorizeAll = (window: AskingWindow) => runWaiting(window, {});
export const resetAndVectorizeCategory = (window: AskingWindow, categoryId: string) => runAnew(window, { categoryId });
export const reembedAll = (window: AskingWindow) => runAnew(window, {}, { stopsWithoutService: true });

function runWaiting(window: AskingWindow, scope: Scope): Promise<VectorizeRunResult> {
  return queueRun(window, async (run) => {
    // Listed only when the turn has come, so the statuses are those that earlier runs left behind.
    // Documents marked ready come along if listIncomplete picks them out.
    const ids = await writeBehindGate(() => [
      ...listDocumentIds({ ...scope, statuses: ['pending', 'error'] }),
      ...listIncomplete(listDocumentIds({ ...scope, statuses: ['ready'] })),
    ]);
    return runEach(ids, run);
  });
}

/**
 * The order matters: find the files, try the service, and only then remove anything. A failure in
 * the first two steps leaves the old vectors where they are.
 */
function runAnew(
  window: AskingWindow,
  scope: Scope,
  { stopsWithoutService = false } = {},
): Promise<VectorizeRunResult> {
  return queueRun(window, async (run) => {
    const ids = await writeBehindGate(() => listDocumentIds(scope));
    const { present, absent } = await splitByFile(ids);
    let config: EmbeddingConfig;
    try {
      // Old vectors were paid for: they go only when the service has shown that it makes new ones.
      config = await writeBehindGate(getEmbeddingConfig);
      const patiently = run.patience(() => progressOf(window, ids[0] ?? '').waiting());
      // One tiny request stands for the whole run. With no documents it is not sent, though the
      // configuration is still read.
      if (ids.length) await embedBatch(['test'], config, { patiently });
    } catch (error) {
      // With 50 documents, a run over everything marks and counts 1 as failed, while a run over a
      // category marks and counts all 50.
      const failed = stopsWithoutService ? ids.slice(0, 1) : ids;
      for (const id of failed) progressOf(window, id).unavailable(error);
      return { processed: 0, failed: failed.length };
    }
    // The login may have ended while the service was being tried, and from here on vectors are
    // removed.
    if (run.login.aborted) return { processed: 0, failed: 0 };
    const isOutdated = (id: string) => !hasCurrentVectors(id, config);
    const outdated: string[] = [];
    for await (const batch of inBatches(present)) {
      outdated.push(...(await writeBehindGate(() => batch.filter(isOutdated))));
    }
    // Resetting is for documents whose file was found. The absent ones lose their outdated vectors
    // below, but are not reset.
    await resetDocuments(outdated);
    for await (const [id = ''] of inBatches(absent, 1)) {
      await writeBehindGate(() => isOutdated(id) && removeVectors(id));
    }
    // The page goes on showing what came last.
    return runEach([...present, ...absent], { ...run, isAnew: true }, stopsWithoutService);
  });
}

/** A document whose file cannot be found, as on an unplugged drive, keeps its text. */
async function splitByFile(ids: string[]): Promise<{ present: string[]; absent: string[] }> {
  const [present, absent]: [string[], string[]] = [[], []];
  for await (const batch of inBatches(ids, FILES_AT_ONCE)) {
    // Paths keep the order of the batch, so files[index] below belongs to the id at the same
    // index.
    const paths = await writeBehindGate(() => batch.map((id) => getKnowledgeBase(id)?.file_path ?? ''));
    const files = await Promise.all(paths.map(statsOf));
    for (const [index, id] of batch.entries()) (files[index] ? present : absent).push(id);
  }
  return { present, absent };
}

/**
 * A failed document does not end the run: if the second of three fails, the answer is 2 processed
 * and 1 failed. Documents left over when the login ends are counted in neither number.
 */
async function runEach(ids: string[], run: Run & { isAnew?: boolean }, stopsWithoutService = false) {
  const result: VectorizeRunResult = { processed: 0, failed: 0 };
  const removeOld = createRemover(ids);
  for (const id of ids) {
    if (run.login.aborted) break;
    try {
      await runDocument(id, { ...run, removeOld });
      result.processed++;
    } catch (error) {
      result.failed++;
      // Stands after the count, so the document that met the outage is among the failed and those
      // behind it are not.
      if (stopsWithoutService && error instanceof EmbeddingUnavailableError) break;
      await setImmediate(); // thousands may fail without ever waiting for anything
    }
  }
  return result;
}
