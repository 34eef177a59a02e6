// What the knowledge base does by itself: when the application starts, and around a move of its files.
import { registerBackgroundWork, writeBehindGate } from '#main/core/gate';
import { firstWindowOpened } from '#main/core/windows';
import { removeChunks } from './library/chunks';
import { listDocumentIds, markPending } from './library/documents';
import { forgetVectors, withVectorsOf } from './search/vectorMemory';

/** The window's first page goes first. */
const PRELOAD_AFTER_MS = 3000;

registerBackgroundWork({
  pause: () => forgetVectors(),
  resume() {
    forgetVectors(); // it may be another store now, and a search may have read on until the old one closed
    preloadSoon();
  },
});

/** Documents whose run was cut short wait again. Resolves when what such a run or a removal left behind is gone. */
export function startKnowledge(): Promise<void> {
  markPending(listDocumentIds({ statuses: ['processing'] }));
  void firstWindowOpened.then(preloadSoon);
  return removeChunks(listDocumentIds({ statuses: ['pending'] })).catch(logFailure);
}

function preloadSoon() {
  setTimeout(() => preloadVectors().catch(logFailure), PRELOAD_AFTER_MS).unref();
}

async function preloadVectors() {
  const ids = await writeBehindGate(() => listDocumentIds({ statuses: ['ready'] }));
  await withVectorsOf(ids, () => {});
}

function logFailure(error: unknown) {
  console.error('[knowledge] background work failed:', error);
}
