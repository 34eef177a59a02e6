// Orders pictures, for the pages and the agents.
import { randomUUID } from 'node:crypto';
import { clamp } from '#common/numbers';
import { assertImagePromptLength } from '#common/pictures/imagePrompt';
import { DEFAULT_QUALITY_ID } from '#common/pictures/imageSize';
import type { GenerateImagesOptions, ImageGeneration } from '#common/records/imageGeneration';
import { callImageAPI } from './clients/callImageAPI';
import { insertGeneration } from './generations';
import { makePictures, type Picture, type Run, report } from './makePictures';
import { insertTask } from './openTasks';
import { assertPlainIds } from './resultFiles';
import { getOrCreateDefaultSession } from './sessions';
import { IMAGE_TIMING } from './transport/timing';
import { whileUnderWay } from './underWay';
import { writeInTurn } from './writeInTurn';

/**
 * A larger `batchCount` is cut to this and not refused.
 */
const MOST_PICTURES = 10;

/**
 * Answers the records in the order asked, without those that were deleted meanwhile. Only a bad order and a failing
 * store reject the call. A run cannot be cancelled: what is on its way is paid for.
 */
export async function generateImages(
  options: GenerateImagesOptions,
  timing = IMAGE_TIMING,
): Promise<ImageGeneration[]> {
  // Both checks throw before the first write, so a refused order leaves no session, record or
  // event behind.
  assertImagePromptLength(options.prompt, '生图提示词');
  assertPlainIds(options);
  const { modelId, prompt, size, tierId, mask, canvasProjectId, canvasNodeId } = options;
  // A missing count or 0 becomes 1, 2.7 becomes 2, -2 becomes 1 and 25 becomes 10.
  const total = clamp(Math.floor(options.batchCount || 1), 1, MOST_PICTURES);
  // Taken in turn, so that runs started together find the same default session and do not each
  // make one.
  const sessionId = options.sessionId || (await writeInTurn(getOrCreateDefaultSession));
  const quality = options.quality || DEFAULT_QUALITY_ID;
  const providerId = options.modelProviderId;
  // The references are copied: a caller that changes its array later does not change the run.
  const order = { modelId, prompt, size, tierId, quality, refImages: [...(options.refImages ?? [])], mask, timing };
  // A `genId` from the caller names the first picture only; the others get fresh ids.
  const pictures = Array.from({ length: total }, (_, index) => ({
    index,
    genId: (index === 0 && options.genId) || randomUUID(),
  }));
  // In `progress` the caller's context may replace `source`, but not the session or the counts,
  // which are spread after it.
  const run: Run = {
    pictures,
    providerId,
    order,
    // Reads `run` only when it is called, by which time the constant is set.
    ask: (genId) => callImageAPI(providerId, order, (...task) => noteTask(run, genId, ...task)),
    output: { sessionId, canvasProjectId, canvasNodeId },
    omitRefImages: options.omitRefImages,
    progress: { source: 'image-gen', ...options.progressContext, sessionId, total, completed: 0 },
  };
  // `orderPictures` runs up to its first `await` before `whileUnderWay` is entered. There is at
  // least one picture to insert, so no event goes out before that.
  return whileUnderWay(run, orderPictures(run));
}

async function orderPictures(run: Run): Promise<ImageGeneration[]> {
  // The records are inserted in the order asked and before `start` is reported, so a page that
  // hears it finds them all.
  for (const picture of run.pictures) await writeInTurn(() => insertPending(run, picture));
  report(run, { type: 'start', prompt: run.order.prompt });
  return makePictures(run);
}

function insertPending({ providerId, order, output }: Run, { genId }: Picture): void {
  insertGeneration({
    id: genId,
    session_id: output.sessionId,
    prompt: order.prompt,
    ref_images: order.refImages,
    model_provider_id: providerId,
    model_id: order.modelId,
    size: order.size,
    quality: order.quality,
    result_path: '',
    status: 'pending',
  });
}

/** Where it fails, only this run can bring the picture. */
function noteTask({ output, progress }: Run, genId: string, taskId: string, accountId = 0): Promise<void> {
  const task = {
    generation_id: genId,
    task_id: taskId,
    account_id: accountId,
    canvas_project_id: output.canvasProjectId ?? '',
    canvas_node_id: output.canvasNodeId ?? '',
    conversation_id: progress.conversationId ?? '',
  };
  // A failed insert is logged and goes no further, so the picture itself does not fail by it.
  return writeInTurn(() => insertTask(task)).catch((error) => console.error('[ImageGen] A task was not noted:', error));
}
