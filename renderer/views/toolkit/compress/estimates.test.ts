/*
 * Checks when size estimates count, with every measurement in the worker replaced by a fixed 300
 * bytes.
 */
import { expect, test, vi } from 'vitest';
import { nextTick, reactive, shallowReactive } from 'vue';
import type { PictureList } from '../frame/pictureList';
import type { Compression } from './compression';
import { useEstimates } from './estimates';

// The rest of the module stays real, so mapSeveral still runs the actual loop.
vi.mock('../painting/work', async (original) => ({ ...(await original<object>()), inWorker: async () => 300 }));

const picture = () => ({ ext: 'jpg', width: 4, height: 3, fileSize: 1000 });

test('an estimate counts only while its settings hold, and only for the pictures that are listed', async () => {
  const [first, second] = [picture(), picture()];
  const list = shallowReactive({ pictures: [first, second] });
  const settings = reactive<Compression>({ quality: 0.75, resize: false, maxSize: 2048, outputFormat: 'keep' });
  const { estimateAll, totalAfter, sizes } = useEstimates(list as unknown as PictureList, settings);

  // The settings change before this run is awaited, so its results must be dropped.
  const overtaken = estimateAll();
  settings.quality = 0.5;
  await overtaken;
  expect(sizes.value.size).toBe(0);

  await estimateAll();
  // Two pictures at 300 each.
  expect(totalAfter.value).toBe(600);
  // The new picture has equal fields but is another object, and estimates are looked up by object,
  // so the total is missing.
  list.pictures = [first, picture()];
  expect(totalAfter.value).toBeUndefined();
  list.pictures = [first];
  expect(totalAfter.value).toBe(300);
  settings.outputFormat = 'webp';
  // The watcher that clears the sizes runs only at the next flush.
  await nextTick();
  expect(totalAfter.value).toBeUndefined();
});
