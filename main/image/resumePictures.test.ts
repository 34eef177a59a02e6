/*
 * Follows a picture whose service works on after the application has gone, once for a cloud
 * account and once for a user's own service. Each test first has interrupt leave an open task
 * behind, then lets resumePictures take it up and waits for the record with awaitGeneration. The
 * scripted replies decide what the service says, and the list of requests shows whether it was
 * asked again or a second order went out. The hooks of the studio run before those of the describe
 * block, which then replace its provider.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { canvasOperations as canvas } from '#main/canvas/operations';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { getDatabase } from '#main/core/store/database';
import { json, PICTURE, type Reply } from '#main/testing/imageService';
import { cleanupStaleGenerations, updateGeneration } from './generations';
import { onLatePicture, resumePictures } from './resumePictures';
import { useImageStudio } from './testing';
import { awaitGeneration } from './underWay';

const studio = useImageStudio();
const base64 = PICTURE.toString('base64');
const sent = () => studio.service.requests.map(({ path }) => path);
const cutOff: Reply = (response) => response.destroy();

describe.each([
  {
    service: 'the cloud',
    accountId: 7,
    made: { status: 'completed', data: [{ b64_json: base64 }] },
    failed: { status: 'failed', error: '违规' },
  },
  {
    service: 'DuoMi',
    accountId: 0,
    made: { state: 'succeeded', data: { images: [{ b64_json: base64 }] } },
    failed: { state: 'error', message: '违规' },
  },
])('a task of $service that outlives the application', ({ accountId, made, failed }) => {
  // Orders alone have this in their path, so the count stays at 1 however often the task is asked
  // for.
  const posts = () => sent().filter((line) => line.includes('/generations'));
  const shown = vi.fn();
  let canvasProjectId = '';
  let canvasNodeId = '';

  /** Orders a picture, and answers its id as the next start finds it. */
  async function interrupt(): Promise<string> {
    // The first reply accepts the order, with the task's id under both services' names for it; the
    // second tells no end, so the wait of 1 ms runs out and the task stays open.
    studio.service.replies = [json({ id: 't1', task_id: 't1' }), json({})];
    const progressContext = { conversationId: 'c', source: 'chat' } as const;
    const { id } = await studio.draw({ canvasProjectId, canvasNodeId, progressContext }, { maxWaitMs: 1 });
    // Giving up has marked the record as failed. A quit in the middle of the work would have left
    // it generating, which is what the cleanup at the next start has to find.
    updateGeneration(id, { status: 'generating', error: '' });
    cleanupStaleGenerations();
    return id;
  }

  async function takeUp(id: string, ...replies: Reply[]) {
    studio.service.replies = replies;
    // This returns at once, but each picture it takes up is under way by then, so the next line
    // waits for its end. Where nothing is taken up, the record is answered as it stands.
    resumePictures(accountId, studio.timing({ maxWaitMs: 9000 }));
    return awaitGeneration(id);
  }

  beforeEach(() => {
    vi.stubEnv('TRELLISK_CLOUD', studio.service.url);
    setCloudToken(null);
    // Account 0 stands for the user's own services, so it goes with a provider of that kind.
    if (accountId) studio.providerId = 'cloud:default';
    else studio.useProvider({ type: 'duomi' });
    setCloudToken('token', accountId);
    shown.mockClear();
    onLatePicture(shown);
    canvasProjectId = canvas.createProject({}).id;
    canvasNodeId = canvas.createNode(canvasProjectId, { type: 'text2img', position_x: 0, position_y: 0 }).id;
  });

  test('brings its picture to where it was ordered for, and is ordered and brought once', async () => {
    const id = await interrupt();
    const givenUp = { status: 'error', error: '超时', order_id: id } as const;
    canvas.updateNode(canvasNodeId, { data: givenUp });
    // Drops the events of the interrupted run, so that only those of the later one are compared.
    studio.window.pushed.length = 0;
    const record = await takeUp(id, json(made));
    const result_path = `canvas/${canvasProjectId}/${canvasNodeId}_${id}.png`;
    expect(record).toMatchObject({ status: 'done', error: '', result_path });
    // The card waits for its order again; its other data, order_id among them, must survive.
    expect(canvas.getNode(canvasNodeId)?.data).toEqual({ ...givenUp, status: 'running', error: '' });
    const events = studio.window.pushed.map(({ payload }) => payload);
    const started = { type: 'generating', genId: id, conversationId: 'c', source: 'chat' };
    expect(events).toMatchObject([started, { type: 'completed' }, { type: 'done' }]);
    // Polled because the conversation is told only after the run has ended, in a later turn of the
    // writing queue, while awaitGeneration may have answered already.
    await expect.poll(() => shown.mock.calls).toMatchObject([['c', { id }]]);
    const asked = sent().length;
    // The task was deleted in the same step that stored the picture, so another start finds
    // nothing to ask for.
    expect(await takeUp(id)).toEqual(record);
    expect([sent().length, posts().length]).toEqual([asked, 1]);
  });

  test('is asked for again by each start until the service has told its end', async () => {
    const id = await interrupt();
    // A broken connection tells nothing about the task, so its row stays for the next start. The
    // failure that the service reports below ends it, as does the 404.
    expect((await takeUp(id, cutOff, cutOff, cutOff))?.error).toBe('应用上次异常关闭，任务未完成');
    expect((await takeUp(id, json(failed)))?.error).toContain('违规');
    const asked = sent().length;
    await takeUp(id);
    expect([sent().length, posts().length]).toEqual([asked, 1]);

    const forgotten = await interrupt();
    expect((await takeUp(forgotten, json({}, 404)))?.error).toContain('404: 任务不存在或已过期');
    await takeUp(forgotten);
    expect(studio.service.replies).toEqual([]);
  });

  // The limit is 15 minutes from the order: after 10 minutes 5 are left; after 100 the rest is
  // negative and is raised to 2; at -100 it would be 115 and is cut to 15.
  test.each([
    { minutesAgo: 10, waits: 5 },
    { minutesAgo: 100, waits: 2 },
    { minutesAgo: -100, waits: 15 }, // the clock was set back
  ])('ordered $minutesAgo minutes ago keeps others waiting for $waits', async ({ minutesAgo, waits }) => {
    const id = await interrupt();
    getDatabase()
      .prepare('UPDATE image_generations SET created_at = ?')
      .run(new Date(Date.now() - minutesAgo * 60_000).toISOString());
    // Each question gets an answer without an end, so nothing but the limit can stop the waiting.
    studio.service.otherwise = json({});
    studio.pauses = [];
    resumePictures(accountId, studio.timing());
    expect((await awaitGeneration(id))?.error).toBe('应用上次异常关闭，任务未完成');
    // The studio's clock is the sum of the pauses, emptied above, and so shows how long the task
    // was waited for. Rounding absorbs the moments since the order.
    expect(Math.round(studio.timing().now() / 60_000)).toBe(waits);
  });

  test('is left to whoever has paid for it', async () => {
    const id = await interrupt();
    const asked = sent().length;
    // Account 8 owns no task here, so neither a request nor a message to the conversation may
    // follow.
    resumePictures(8, studio.timing());
    expect(await awaitGeneration(id)).toMatchObject({ status: 'error', error: '应用上次异常关闭，任务未完成' });
    expect([sent().length, shown.mock.calls]).toEqual([asked, []]);
  });
});
