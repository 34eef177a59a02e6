/*
 * Checks the image history and its job queue by settling the calls of a faked back end and pushing
 * progress events. Running and failed cards stand above the page of finished ones, and `cards`
 * reads both as one list. The store listens before each test, because events that nobody follows
 * leave no card.
 */
import { beforeEach, expect, test } from 'vitest';
import { useImageGenStore } from './imageGen';
import { record, startBackEnd } from './testing';

let backEnd: ReturnType<typeof startBackEnd>;
let store: ReturnType<typeof useImageGenStore>;

beforeEach(() => {
  backEnd = startBackEnd();
  store = useImageGenStore();
  store.listenProgress();
});

const job = (prompt: string, refImages?: string[]) => ({
  prompt,
  refImages,
  modelProviderId: 'own',
  modelId: 'm',
  size: '1:1',
});
const cards = () => store.displayList.map(({ id, status }) => `${id} ${status}`);

async function showPage(page: number, ids: string[], total = ids.length) {
  backEnd.operations.listAllGenerations.mockResolvedValueOnce({ items: ids.map((id) => record(id)), total });
  await store.fetchPage(page);
}

test('jobs run one by one as they were queued, and a refused one stops nothing', async () => {
  const references = ['first'];
  for (const prompt of ['a', 'b', 'c']) store.enqueue(job(prompt, references));
  // Queued jobs hold their own copy of the list, so this reaches none of them.
  references.push('later');
  // The first job leaves the queue and starts at once, so one is called and two wait.
  expect([backEnd.calls.length, store.queue.length]).toEqual([1, 2]);

  backEnd.calls[0]?.reject(new Error('no'));
  await backEnd.untilCalls(2);
  expect(backEnd.calls[1]?.options).toMatchObject({ prompt: 'b', refImages: ['first'] });
  // Each job empties `lastError` as it begins, so the failure of 'a' is gone once 'b' runs.
  expect(store.lastError).toBe('');

  // Takes out only 'c'. The running 'b' goes on, and as the last job it leaves its error standing.
  store.clearQueue();
  backEnd.calls[1]?.reject(new Error('Cloud login required'));
  await expect.poll(() => store.generating).toBe(false);
  expect([backEnd.calls.length, store.lastError]).toEqual([2, '请先登录云端账号']);
});

test('a job that begins and fails after the page was left has its card; an idle queue listens no more', async () => {
  for (const prompt of ['a', 'b']) store.enqueue(job(prompt));
  // From here only the running queue keeps the subscription alive.
  store.stopListenProgress();
  backEnd.calls[0]?.resolve([]);
  await backEnd.untilCalls(2);
  backEnd.push({ type: 'generating', genId: 'b' });
  backEnd.push({ type: 'error', genId: 'b', error: 'no' });
  backEnd.calls[1]?.resolve([]);
  await expect.poll(() => store.generating).toBe(false);
  // The queue has ended and no page is shown, so this event finds no listener.
  backEnd.push({ type: 'generating', genId: 'of the canvas' });
  expect(cards()).toEqual(['b error']);
});

test('a job that an earlier page has begun shows as one of this page, until its end', () => {
  backEnd.operations.repeatProgress.mockImplementationOnce(() => {
    backEnd.push({ type: 'generating', genId: 'a', source: 'queue', total: 3, completed: 1 });
  });
  // A second call after the one in `beforeEach`: no page has been fetched yet, so the store asks
  // again for the running job, and the mock answers at once.
  store.listenProgress();
  expect([cards(), store.progress, store.generating]).toMatchObject([
    ['a generating'],
    { total: 3, completed: 1 },
    true,
  ]);
  // Only events with the source 'queue' move `progress`, so the end of another drawing must not
  // end this one.
  backEnd.push({ type: 'done', source: 'image-gen' }); // a canvas draws too
  expect(store.generating).toBe(true);
  backEnd.push({ type: 'done', source: 'queue' });
  expect(store.generating).toBe(false);
});

test('a card runs, and becomes a picture, a failure or nothing', async () => {
  // A full page, so that a new picture has to push out the last old one.
  await showPage(
    1,
    Array.from({ length: 25 }, (_, index) => `old${index}`),
  );
  for (const genId of ['a', 'b', 'c']) backEnd.push({ type: 'generating', genId });
  backEnd.push({ type: 'completed', genId: 'a', generation: record('a') });
  const failure = { error: 'no', raw_request: '{}', result_url: 'https://service/b' };
  backEnd.push({ type: 'error', genId: 'b', ...failure });
  // Without a generation the card just disappears.
  backEnd.push({ type: 'completed', genId: 'c' });
  // New cards go on top, so 'b' stands above the finished ones, and 'a' has moved down to head the
  // page.
  expect(cards().slice(0, 3)).toEqual(['b error', 'a done', 'old0 done']);
  expect(store.inFlight).toMatchObject([failure]);
  // Only 'a' adds to the total of 25; the failed 'b' is not counted.
  expect([store.items.length, store.total]).toEqual([25, 26]);
});

test('on a later page a finished picture is only counted', async () => {
  // With 25 to a page, 51 records leave one for page 3.
  await showPage(3, ['old'], 51);
  backEnd.push({ type: 'generating', genId: 'a' });
  backEnd.push({ type: 'completed', genId: 'a', generation: record('a') });
  expect([cards(), store.total]).toEqual([['old done'], 52]);
});

test('running cards catch up with what happened while no page listened', async () => {
  const stored = new Map([
    ['running', record('running', { status: 'generating' })],
    ['failed', record('failed', { status: 'error', error: 'no' })],
    ['finished', record('finished')],
  ]);
  // 'deleted' has no stored record, so the lookup gives null and its card goes.
  for (const genId of [...stored.keys(), 'deleted']) backEnd.push({ type: 'generating', genId });
  backEnd.operations.getGeneration.mockImplementation((id) => stored.get(id) ?? null);
  await store.catchUp();
  // 'finished' leaves the running cards without joining the page, which only a fetch or a
  // completed event fills.
  expect(cards()).toEqual(['failed error', 'running generating']);
});

test('the page that was asked for last wins', async () => {
  // Holds back the answer for page 2 until page 3 is shown, so that it arrives too late to count.
  let answer = (_: unknown) => {};
  backEnd.operations.listAllGenerations.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const slow = store.fetchPage(2);
  await showPage(3, ['third'], 51);
  answer({ items: [record('second')], total: 51 });
  await slow;
  expect([store.currentPage, cards()]).toEqual([3, ['third done']]);
});

test('a deletion counts only the finished cards that leave, and changes nothing when it fails', async () => {
  await showPage(1, ['a', 'b']);
  // Makes a third card, but the total stays 2, because it counts finished pictures only.
  backEnd.push({ type: 'error', genId: 'failed', error: 'no' });
  backEnd.operations.deleteGenerations.mockRejectedValueOnce(new Error('locked'));
  // The cards are taken out after the back end has agreed, so a refusal leaves all three.
  await expect(store.deleteGenerations(['a', 'failed'])).rejects.toThrow('locked');
  expect(cards()).toHaveLength(3);
  await store.deleteGenerations(['a', 'failed']);
  // Two cards leave, but only 'a' was on the page, so the total falls from 2 to 1.
  expect([cards(), store.total]).toEqual([['b done'], 1]);
});
