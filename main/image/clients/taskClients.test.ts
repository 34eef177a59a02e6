// The two services that answer with a task: the cloud and DuoMi.
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { getCloudToken, setCloudToken } from '#main/cloud/cloudLogin';
import { drawn, json, PICTURE, type Reply, raw, SERVICE_KEY } from '#main/testing/imageService';
import { useImageStudio } from '../testing';

/**
 * Runs whole orders against a fake service, for clients that first get a task id and later the
 * picture. Replies are queued in the order in which the client should ask, and `otherwise` answers
 * where the number of requests is open. The cloud's tests turn on the login, which may be renewed,
 * lost or exchanged while pictures are under way. Those for DuoMi check the body, the bare key,
 * how many failures are borne and the words of each error.
 */
const studio = useImageStudio();
const base64 = PICTURE.toString('base64');
/**
 * Shows which login went with which request. One without the header reads "undefined" at its end.
 */
const sent = () => studio.service.requests.map(({ path, headers }) => `${path} ${headers.authorization}`);
/**
 * Ends the connection without any answer, unlike `down`, which is an answer with status 502.
 */
const cutOff: Reply = (response) => response.destroy();
const down = raw('网关错误', 'text/plain', 502);

describe('the cloud', () => {
  const task = json({ task_id: 't1' });
  const expired = json({ error: 'Token expired' }, 401);
  // The tests renew, drop or exchange the login, so each starts again from 'first'.
  beforeEach(() => {
    vi.stubEnv('TRELLISK_CLOUD', studio.service.url);
    setCloudToken('first');
    studio.providerId = 'cloud:default';
  });

  test('renews a login that expires while a picture is submitted, and while it is polled until that succeeds', async () => {
    const completed = json({ status: 'completed', data: [{ b64_json: base64 }] });
    studio.service.replies = [expired, json({ token: 'second' }), task];
    // The first renewal during polling meets a 502. That does not end the task: the next poll goes
    // out with the old login, is refused again, and the second renewal succeeds.
    studio.service.replies.push(expired, down, expired, json({ token: 'third' }), completed);
    const record = await studio.draw({
      refImages: [`data:image/png;base64,${base64}`],
      mask: 'data:image/png;base64,QUJD',
    });
    expect(record.status).toBe('done');
    // Index 2 is the repeated submission, after the refused one and the renewal. Picture and mask
    // go as bare base64, without the start of their data URLs.
    expect(studio.service.requests[2]?.fields).toMatchObject({ images: [base64], mask: 'QUJD' });
    expect(sent()).toEqual([
      '/api/gateway/images/edits Bearer first',
      '/api/auth/refresh Bearer first',
      '/api/gateway/images/edits Bearer second',
      ...Array(2).fill(['/api/gateway/images/status/t1 Bearer second', '/api/auth/refresh Bearer second']).flat(),
      '/api/gateway/images/status/t1 Bearer third',
    ]);
  });

  // The last column is the login left afterwards. A renewal refused with 401 removes it, while one
  // that meets a 502 leaves it for another try.
  test.each<[why: string, replies: Reply[], error: string, token: string | null]>([
    ['a second 401', [expired, json({ token: 'second' }), expired], 'Image API error 401: Token expired', 'second'],
    ['a refused renewal', [task, expired, expired], 'Image API error 401: Token expired', null],
    ['a renewal that is down', [expired, down], '服务暂时不可用，请稍后重试', 'first'],
    ['a failed task', [task, json({ status: 'failed' })], 'Image generation failed', 'first'],
    ['an unknown task', [task, json({}, 404)], 'Image API error 404: 任务不存在或已过期 (task_id=t1)', 'first'],
    ['an empty result', [task, json({ status: 'completed', result: {} })], 'No image data in response', 'first'],
  ])('%s ends the picture', async (_why, replies, error, token) => {
    studio.service.replies = replies;
    expect(await studio.draw()).toMatchObject({ error, raw_request: expect.stringContaining('"channel": "cloud"') });
    // An empty queue shows that the client went on through the last reply and did not give up
    // early.
    expect([getCloudToken(), studio.service.replies]).toEqual([token, []]);
  });

  test('polls through any number of failures until its time is up', async () => {
    // Fifteen failures in a row are more than DuoMi's client would bear.
    studio.service.replies = [task, ...Array(15).fill(down)];
    studio.service.otherwise = json({ status: 'running' });
    expect((await studio.draw({}, { maxWaitMs: 60_000 })).error).toBe(
      'Image API error 任务超时（>60s 未完成，task_id=t1, last_status=running, last_error=网关错误）',
    );
    // Twenty pauses of 3000 ms make up the 60 seconds allowed.
    expect(studio.pauses).toEqual(Array(20).fill(3000));
  });

  test('time that the computer slept does not count', async () => {
    const hour = 3_600_000;
    const asleep: Reply = (response, request) => {
      // Enters an hour while an answer is awaited; the pause below adds another to each wait
      // between polls. The order must finish in spite of both.
      studio.pauses.push(hour);
      down(response, request);
    };
    studio.service.replies = [task, down, asleep, json({ status: 'completed', data: [{ b64_json: base64 }] })];
    const pause = async (ms: number) => studio.pauses.push(ms + hour);
    expect((await studio.draw({}, { pause })).error).toBe('');
  });

  test('neither sends what waited nor repeats what was turned down with the login of the next account', async () => {
    const held: (() => void)[] = [];
    studio.service.otherwise = (response, request) => held.push(() => expired(response, request));
    const running = studio.run({ batchCount: 7 });
    // Six of the seven pictures are sent at once, and the seventh waits for a place. The login is
    // exchanged at this point.
    await expect.poll(() => held.length).toBe(6);
    setCloudToken(null);
    setCloudToken('another');
    // Whatever is sent from here on would succeed, so a request made with the wrong login would
    // show.
    studio.service.otherwise = drawn;
    for (const answer of held) answer();
    expect((await running).at(-1)?.error).toBe('Cloud login required');
    // Neither a renewal nor a repetition follows the six refusals, and the seventh picture is
    // never sent.
    expect(sent()).toEqual(Array(6).fill('/api/gateway/images/generations Bearer first'));
  });

  test('goes on asking for its task with the next login of the same account', async () => {
    // The account number is the same before and after the new login, which sets this case apart
    // from the one above.
    setCloudToken('first', 7);
    const signedInAnew: Reply = (response, request) => {
      setCloudToken(null);
      setCloudToken('next', 7);
      expired(response, request);
    };
    // No reply for a renewal is queued: after the 401 the client finds the newer login and polls
    // with that.
    studio.service.replies = [task, signedInAnew, json({ status: 'completed', data: [{ b64_json: base64 }] })];
    expect((await studio.draw()).status).toBe('done');
    expect(sent().at(-1)).toBe('/api/gateway/images/status/t1 Bearer next');
    setCloudToken(null);
  });

  test('sends nothing without a login', async () => {
    setCloudToken(null);
    studio.service.otherwise = drawn;
    // The empty raw_request shows that the order ended before there was a request to record.
    expect(await studio.draw()).toMatchObject({ error: 'Cloud login required', raw_request: '' });
  });
});

describe('DuoMi', () => {
  const task = json({ id: 'd1' });
  // The patch must appear in the submitted body, after the client's own fields.
  beforeEach(() => studio.useProvider({ type: 'duomi', request_override_patch: { seed: 7 } }));

  test('gets its one model and the bare key, and bears eleven failed polls in a row and any time without a network', async () => {
    const succeeded = json({ state: 'succeeded', data: { images: [{}, { url: `${studio.service.url}/made` }] } });
    // Eleven answered failures stay one below the limit. The five cut connections after them would
    // pass it if they counted.
    const outage = [...Array(11).fill(down), ...Array(5).fill(cutOff)];
    // The 'running' between the outages starts the count anew; without it the second outage would
    // end the task.
    studio.service.replies = [task, ...outage, json({ state: 'running' }), ...outage, succeeded, raw(PICTURE)];
    const record = await studio.draw({ size: '1:1', tierId: '4k', refImages: [base64], mask: base64 });
    expect(record.result_path).toMatch(/\.png$/);
    // Compared as text, which also fixes the order of fields: the seed comes last, the mask is
    // gone, and even a single reference stands in a list.
    expect(JSON.stringify(studio.service.requests[0]?.fields)).toBe(
      `{"model":"gpt-image-2","prompt":"一只猫","size":"2880x2880","image":["data:image/png;base64,${base64}"],"seed":7}`,
    );
    // The set folds the repeated polls into one entry. The finished picture is fetched without the
    // key.
    expect(new Set(sent())).toEqual(
      new Set([`/v1/images/generations?async=true ${SERVICE_KEY}`, `/v1/tasks/d1 ${SERVICE_KEY}`, '/made undefined']),
    );
  });

  // An answer that cannot be read counts as a failed poll, so twelve of them end the task, while a
  // 401 ends it at once. The quoted answer shows the key masked.
  test.each<[replies: Reply[], error: string]>([
    [[json({ error: '余额不足' }, 402)], '多米 API 提交失败 402: 余额不足'],
    [[json({ key: SERVICE_KEY })], '多米 API 响应缺少 task id：{"key":"sk-01234***mnop"}'],
    [[task, json({ error: '无效' }, 401)], '多米 API 401: 无效'],
    [[task, ...Array(12).fill(raw('<html>'))], '多米 API 持续不可用（连续 12 次轮询失败，task_id=d1）：响应解析失败'],
    [[task, json({ state: 'succeeded' })], '多米 API 任务声明成功但未返回图片 URL（task_id=d1）'],
    [
      [task, json({ state: 'error', data: { description: '违规' } })],
      '多米 API 任务失败（state=error, task_id=d1）：违规',
    ],
  ])('ending %# names its cause', async (replies, error) => {
    studio.service.replies = replies;
    const record = await studio.draw({ size: '9:1' });
    expect(record.error).toBe(error);
    expect(JSON.parse(record.raw_request)).toMatchObject({
      headers: { Authorization: 'sk-01234***mnop' },
      body: { size: 'auto' },
    });
  });

  test('does not show a key that cannot be sent', async () => {
    // Neither a line break nor these characters can stand in a header. The error must say so
    // without quoting the key.
    studio.useProvider({ type: 'duomi', api_key: 'sk-秘密\n0123456789' });
    expect(await studio.draw()).toMatchObject({ error: 'API 密钥含有无效字符，请重新填写', raw_request: '' });
  });
});
