// One fake that refuses what real services refuse, and the orders that people place with them.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { IMAGE_SIZE_PRESETS } from '#common/pictures/imageSize';
import { drawn, json, PICTURE, type Reply } from '#main/testing/imageService';
import { useImageStudio } from '../testing';

/**
 * Places whole orders with a fake service that refuses in the manner of its kind, and checks how
 * they end. useKind sets the reply for a model id from KINDS and returns that id, so it has to run
 * before the order is drawn. The tests then look at the record, or at the requests that the
 * service received, where the last one is the shape that the client arrived at.
 */
const studio = useImageStudio();
const base64 = PICTURE.toString('base64');
const dataUrl = `data:image/png;base64,${base64}`;
const sidesOf = (size: unknown) => String(size).split('x').map(Number) as [number, number];
const refusal = (message: string, status = 400) => json({ error: { message, type: 'BadRequest' } }, status);

const KINDS: Record<string, Reply> = {
  'doubao-seedream-4-5-251128'(response, request) {
    const [width, height] = sidesOf(request.fields.size);
    // 2560x1440 has exactly this many pixels and passes; 1024x1024 has 1,048,576 and is refused.
    const isTooSmall = width * height < 3_686_400;
    // enlarge reads the number out of the words "at least 3686400 pixels", so the wording matters.
    const message =
      'The parameter `size` specified in the request is not valid: image size must be at least 3686400 pixels.';
    const answer = isTooSmall ? refusal(message) : drawn;
    // The path is judged before the size, so an order with references may need two changes: first
    // to JSON, then to a larger size.
    (request.path === '/v1/images/edits' ? refusal('Not Found', 404) : answer)(response, request);
  },
  'cogview-4-250304'(response, request) {
    const [width, height] = sidesOf(request.fields.size);
    // 2048x1024 just fits, with 2,097,152 pixels. The refusal names no least size, so no change
    // answers it and the first size sent must fit.
    const fits = Math.min(width, height) >= 512 && Math.max(width, height) <= 2048 && width * height <= 2_097_152;
    (fits ? drawn : refusal('size 参数非法。'))(response, request);
  },
  'poor-relay': json({ error: { message: '账户余额不足，请充值' } }),
  'strict-relay': json({ code: 40012, message: '图片包含敏感内容', data: null }),
  'inline-relay': json({ data: [{ url: dataUrl }] }),
  'without-edits': (response, request) =>
    (request.path === '/v1/images/edits' ? refusal('Not Found', 404) : drawn)(response, request),
};

function useKind(modelId: string) {
  studio.service.otherwise = KINDS[modelId] as Reply;
  return modelId;
}

test.each(['doubao-seedream-4-5-251128', 'cogview-4-250304'])('%s draws every preset in its ratio', async (kind) => {
  const modelId = useKind(kind);
  for (const { value, ratio } of IMAGE_SIZE_PRESETS) {
    expect(await studio.draw({ modelId, size: value })).toMatchObject({ status: 'done' });
    const [width, height] = sidesOf(studio.service.requests.at(-1)?.fields.size);
    // One digit allows a difference below 0.05: for 16:9, about 1.73 to 1.83.
    expect(width / height).toBeCloseTo(ratio[0] / ratio[1], 1);
  }
  // A changed order goes out at once, without a pause.
  expect(studio.pauses).toEqual([]);
});

test.each([
  { references: [base64], image: dataUrl },
  { references: [base64, base64], image: [dataUrl, dataUrl] },
])('Seedream gets $references.length references where it looks for them', async ({ references, image }) => {
  const modelId = useKind('doubao-seedream-4-5-251128');
  expect(await studio.draw({ modelId, size: '16:9', refImages: references })).toMatchObject({ status: 'done' });
  const last = studio.service.requests.at(-1);
  // The order began at /images/edits. One reference arrives as plain text, two as a list.
  expect(last).toMatchObject({ path: '/v1/images/generations', fields: { n: 1, size: '2560x1440', image } });
});

test.each([
  { why: 'a mask', modelId: 'doubao-seedream-4-5-251128', mask: base64 },
  { why: 'a model that would ignore them', modelId: 'without-edits', mask: undefined },
])('with $why, references that have no address end the order', async ({ modelId, mask }) => {
  const { error } = await studio.draw({ modelId: useKind(modelId), refImages: [base64], mask });
  expect(error).toMatch(/^Image API error 404: Not Found/);
  // A single request shows that no change took up the 404: the mask rules it out in one case, the
  // model's name in the other.
  expect(studio.service.requests).toHaveLength(1);
});

// The reason stands under error.message in one answer and under message in the other, and both
// must reach the user.
test.each([
  { modelId: 'poor-relay', error: 'No image data in response：账户余额不足，请充值' },
  { modelId: 'strict-relay', error: 'No image data in response：图片包含敏感内容' },
])('what $modelId refuses with a success is told in its words', async ({ modelId, error }) => {
  expect((await studio.draw({ modelId: useKind(modelId) })).error).toBe(error);
});

test('a picture that stands in place of its address is saved, and no list carries it', async () => {
  const record = await studio.draw({ modelId: useKind('inline-relay') });
  // result_url stays empty because the service put the picture itself there; what is kept is the
  // file.
  expect(record).toMatchObject({ status: 'done', result_url: '', result_path: expect.stringMatching(/\.png$/) });
  expect(readFileSync(join(studio.dataDir, record.result_path))).toEqual(PICTURE);
});
