// The one way in which pictures are made. Each ends as a file with its record, or as a record that says why it failed.

import { randomUUID } from 'node:crypto';
import { messageOf } from '#common/errors';
import { clamp } from '#common/numbers';
import { assertImagePromptLength } from '#common/pictures/imagePrompt';
import { DEFAULT_QUALITY_ID } from '#common/pictures/imageSize';
import type { AskingWindow } from '#common/protocol/operations';
import type {
  GenerateImagesOptions,
  GenerationRun,
  ImageGeneration,
  ImageGenStep,
} from '#common/records/imageGeneration';
import { causeOf } from '#main/core/abort';
import { pushToAllWindows } from '#main/core/windows';
import { getAbsolutePath } from '#main/files/paths';
import { addToCreation } from '#main/gallery/archive';
import { probeImage } from '#main/gallery/probeImage';
import { callImageAPI } from './clients/callImageAPI';
import type { ImageApiResult, ImageOrder } from './clients/order';
import { getGeneration, getListedGeneration, insertGeneration, updateGeneration } from './generations';
import { deleteTask, insertTask } from './openTasks';
import type { PictureData } from './pictureData';
import { assertPlainIds, downloadPicture, type OutputContext, saveImageToFile } from './resultFiles';
import { getOrCreateDefaultSession } from './sessions';
import { TaskEnded } from './transport/polling';
import { extractRawRequest } from './transport/snapshot';
import { IMAGE_TIMING } from './transport/timing';
import { writeInTurn } from './writeInTurn';

const MOST_PICTURES = 10;

export interface Run {
  providerId: string;
  order: ImageOrder;
  /** Answers the service's pictures, of which the first counts. */
  ask(genId: string): Promise<ImageApiResult[]>;
  output: OutputContext;
  omitRefImages?: boolean;
  /** What each of its events tells */
  progress: GenerationRun;
}

interface Picture {
  index: number;
  genId: string;
}

/** The pictures of the runs that have not ended, by the ids of their records */
const underWay = new Map<string, { run: Run; picture: Picture; ended: Promise<unknown> }>();

/**
 * Answers the records in the order asked, without those that were deleted meanwhile. Only a bad order and a failing
 * store reject the call. A run cannot be cancelled: what is on its way is paid for.
 */
export async function generateImages(
  options: GenerateImagesOptions,
  timing = IMAGE_TIMING,
): Promise<ImageGeneration[]> {
  assertImagePromptLength(options.prompt, '生图提示词');
  assertPlainIds(options);
  const { modelId, prompt, size, tierId, mask, canvasProjectId, canvasNodeId, generationId } = options;
  const total = clamp(Math.floor(options.batchCount || 1), 1, MOST_PICTURES);
  const sessionId = options.sessionId || (await writeInTurn(getOrCreateDefaultSession));
  const quality = options.quality || DEFAULT_QUALITY_ID;
  const providerId = options.modelProviderId;
  const order = { modelId, prompt, size, tierId, quality, refImages: [...(options.refImages ?? [])], mask, timing };
  const run: Run = {
    providerId,
    order,
    ask: (genId) => callImageAPI(providerId, order, (...task) => noteTask(run, genId, ...task)),
    output: { sessionId, canvasProjectId, canvasNodeId },
    omitRefImages: options.omitRefImages,
    progress: { source: 'image-gen', ...options.progressContext, sessionId, total, completed: 0 },
  };
  const pictures = Array.from({ length: total }, (_, index) => ({
    index,
    genId: (index === 0 && generationId) || randomUUID(),
  }));
  return whileUnderWay(run, pictures, orderPictures(run, pictures));
}

export function isUnderWay(id: string): boolean {
  return underWay.has(id);
}

export async function whileUnderWay<T>(run: Run, pictures: Picture[], ended: Promise<T>): Promise<T> {
  for (const picture of pictures) underWay.set(picture.genId, { run, picture, ended });
  try {
    return await ended;
  } finally {
    for (const { genId } of pictures) underWay.delete(genId);
  }
}

/** For a page that has just been loaded. By pushes, so that no picture begins after the news of its end. */
export function repeatImageProgress(window: AskingWindow): void {
  for (const { run, picture } of underWay.values()) {
    if (getListedGeneration(picture.genId)?.status !== 'generating') continue;
    window.push('imageGen:progress', { ...run.progress, ...beginningOf(run, picture) });
  }
}

/** Waits for the end of the run. Null when no such picture was ordered, or its record is deleted. */
export async function awaitGeneration(id: string): Promise<ImageGeneration | null> {
  await underWay.get(id)?.ended;
  return writeInTurn(() => getGeneration(id));
}

async function orderPictures(run: Run, pictures: Picture[]): Promise<ImageGeneration[]> {
  for (const picture of pictures) await writeInTurn(() => insertPending(run, picture));
  report(run, { type: 'start', prompt: run.order.prompt });
  return makePictures(run, pictures);
}

/** Their records are there. */
export async function makePictures(run: Run, pictures: Picture[]): Promise<ImageGeneration[]> {
  for (const picture of pictures) {
    await writeInTurn(() => updateGeneration(picture.genId, { status: 'generating', error: '', raw_request: '' }));
    report(run, beginningOf(run, picture));
  }
  await Promise.all(pictures.map((picture) => makePicture(run, picture).catch((error) => fail(run, picture, error))));
  const records = await Promise.all(pictures.map((picture) => writeInTurn(() => readBack(run, picture))));
  report(run, { type: 'done' });
  return records.filter((record) => record !== undefined);
}

const beginningOf = ({ order }: Run, picture: Picture): ImageGenStep => ({
  type: 'generating',
  ...picture,
  prompt: order.prompt,
});

function report({ progress }: Run, step: ImageGenStep): void {
  if (step.type === 'completed' || step.type === 'error') progress.completed++;
  try {
    pushToAllWindows('imageGen:progress', { ...progress, ...step });
  } catch (error) {
    console.error('[ImageGen] emitProgress failed:', error);
  }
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
  return writeInTurn(() => insertTask(task)).catch((error) => console.error('[ImageGen] A task was not noted:', error));
}

async function makePicture(run: Run, picture: Picture): Promise<void> {
  const { genId } = picture;
  const [result] = await run.ask(genId);
  if (!result) throw new Error('服务商未返回图片数据');
  const data = result.picture ?? (await fetchResult(run, genId, result));
  if (!data) throw new Error('服务商返回的图片数据为空：缺少 b64_json 或 url');
  // One step, so that neither a move nor the quit comes between the file and its record.
  const generation = await writeInTurn(async () => {
    const result_path = await saveImageToFile(run.output, genId, data);
    console.log('[ImageGen] result', JSON.stringify({ genId, ...probeImage(getAbsolutePath(result_path)) }));
    const result_url = result.picture ? '' : result.url;
    updateGeneration(genId, { status: 'done', result_path, result_url, revised_prompt: result.revised_prompt });
    deleteTask(genId);
    fileInGallery(result_path);
    return readBack(run, picture);
  });
  report(run, { type: 'completed', ...picture, generation });
}

/** The address is recorded first: if the download fails, the user can still fetch the picture by hand. */
async function fetchResult(run: Run, genId: string, { url }: ImageApiResult): Promise<PictureData | undefined> {
  if (!url) return undefined;
  await writeInTurn(() => updateGeneration(genId, { result_url: url })).catch((error) =>
    console.error('[ImageGen] Failed to persist result_url before download:', error),
  );
  return downloadPicture(url, run.order.timing);
}

function fileInGallery(storedPath: string): void {
  try {
    addToCreation(storedPath);
  } catch (error) {
    console.error('Failed to add to gallery creation:', error);
  }
}

async function fail(run: Run, picture: Picture, cause: unknown): Promise<void> {
  const error = messageOf(cause, 'Unknown error');
  const raw_request = extractRawRequest(cause);
  const hasEnded = [cause, causeOf(cause)].some((each) => each instanceof TaskEnded);
  const result_url = await writeInTurn(() => {
    updateGeneration(picture.genId, { status: 'error', error, raw_request });
    if (hasEnded) deleteTask(picture.genId);
    return getListedGeneration(picture.genId)?.result_url ?? '';
  });
  report(run, { type: 'error', ...picture, error, raw_request, result_url });
}

/** The reference pictures are still at hand, and need not be read again. */
function readBack({ order, omitRefImages }: Run, { genId }: Picture): ImageGeneration | undefined {
  const listed = getListedGeneration(genId);
  return listed && { ...listed, ref_images: omitRefImages ? [] : order.refImages };
}
