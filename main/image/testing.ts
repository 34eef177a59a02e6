// What the tests of image generation share: a store, a service, and a clock on which pauses take no time.
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import type { ModelProviderInput } from '#common/modelProvider';
import type { GenerateImagesOptions, ImageGeneration } from '#common/records/imageGeneration';
import { getDatabase } from '#main/core/store/database';
import { registerWindow } from '#main/core/windows';
import { type ImageService, json, startImageService } from '#main/testing/imageService';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { generateImages } from './generateImages';
import { IMAGE_TIMING, type Timing } from './transport/timing';

/**
 * Registers hooks, so it is called at the top level of a test file. Tests should read the fields
 * from the returned object each time, since most of them are replaced before every test.
 */
export function useImageStudio() {
  const studio = {
    dataDir: useTemporaryUserData(),
    service: undefined as unknown as ImageService,
    window: createTestWindow(),
    providerId: '',
    pauses: [] as number[],
    logged: [] as string[],
    useProvider(more?: Partial<ModelProviderInput>) {
      studio.providerId = studio.service.addProvider(more).id;
    },
    timing(limits: Partial<Timing> = {}): Timing {
      // Time passes only by pauses: after pauses of 1000 and 2000 ms it is 3000. Emptying the list
      // sets the clock back to zero.
      const now = () => studio.pauses.reduce((sum, ms) => sum + ms, 0);
      const pause = async (ms: number) => studio.pauses.push(ms);
      // The limits come last, so a test can replace even the clock or the pause.
      return { ...IMAGE_TIMING, now, pause, ...limits };
    },
    run(options: Partial<GenerateImagesOptions> = {}, limits?: Partial<Timing>) {
      // The provider is read at the call, so one chosen in a later hook or in the test itself
      // counts.
      const order = { prompt: '一只猫', modelProviderId: studio.providerId, modelId: 'flux', size: '1:1', ...options };
      return generateImages(order, studio.timing(limits));
    },
    draw: async (options?: Partial<GenerateImagesOptions>, limits?: Partial<Timing>) =>
      (await studio.run(options, limits))[0] as ImageGeneration,
  };

  beforeAll(async () => {
    studio.service = await startImageService();
    for (const level of ['log', 'warn', 'error'] as const) {
      // Looks up the list at each call, and so still writes to the right one after a reset has
      // replaced it.
      vi.spyOn(console, level).mockImplementation((...parts) => void studio.logged.push(parts.join(' ')));
    }
  });
  afterAll(() => studio.service.stop());
  beforeEach(() => {
    // The generations go with their sessions, so each test starts without records.
    getDatabase().exec('DELETE FROM image_sessions; DELETE FROM gallery_items');
    // A request for which a test has planned no reply gets a refusal instead of waiting for an
    // answer.
    Object.assign(studio.service, { requests: [], replies: [], otherwise: json({ error: 'Unexpected request' }, 418) });
    studio.window.close();
    // Assigned into the same object, because the methods above and the test files hold on to it.
    Object.assign(studio, { window: createTestWindow(), pauses: [], logged: [] });
    registerWindow(studio.window);
    // Needs the service that beforeAll has started, and gives each test a provider of its own.
    studio.useProvider();
  });
  return studio;
}
