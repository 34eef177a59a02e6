// The one way in which pictures are made, whether they were ordered now or before the application ended. Each ends as a
// file with its record, or as a record that says why it failed.
import { messageOf } from '#common/errors';
import type { GenerationRun, ImageGeneration, ImageGenStep } from '#common/records/imageGeneration';
import { causeOf } from '#main/core/abort';
import { TaskEnded } from '#main/core/lastingTasks';
import { pushToAllWindows } from '#main/core/windows';
import { getAbsolutePath } from '#main/files/paths';
import { addToCreation } from '#main/gallery/archive';
import { probeImage } from '#main/gallery/probeImage';
import type { ImageApiResult, ImageOrder } from './clients/order';
import { getListedGeneration, updateGeneration } from './generations';
import { deleteTask } from './openTasks';
import type { PictureData } from './pictureData';
import { downloadPicture, type OutputContext, saveImageToFile } from './resultFiles';
import { extractRawRequest } from './transport/snapshot';
import { writeInTurn } from './writeInTurn';

export interface Run {
  pictures: Picture[];
  providerId: string;
  order: ImageOrder;
  /** Answers the service's pictures, of which the first counts. */
  ask(genId: string): Promise<ImageApiResult[]>;
  output: OutputContext;
  omitRefImages?: boolean;
  /** What each of its events tells */
  progress: GenerationRun;
}

export interface Picture {
  index: number;
  genId: string;
}

/** For a run whose pictures have their records already */
export async function makePictures(run: Run): Promise<ImageGeneration[]> {
  const { pictures } = run;
  for (const picture of pictures) {
    await writeInTurn(() => updateGeneration(picture.genId, { status: 'generating', error: '', raw_request: '' }));
    report(run, beginningOf(run, picture));
  }
  await Promise.all(pictures.map((picture) => makePicture(run, picture).catch((error) => fail(run, picture, error))));
  const records = await Promise.all(pictures.map((picture) => writeInTurn(() => readBack(run, picture))));
  report(run, { type: 'done' });
  return records.filter((record) => record !== undefined);
}

export const beginningOf = ({ order }: Run, picture: Picture): ImageGenStep => ({
  type: 'generating',
  ...picture,
  prompt: order.prompt,
});

export function report({ progress }: Run, step: ImageGenStep): void {
  if (step.type === 'completed' || step.type === 'error') progress.completed++;
  try {
    pushToAllWindows('imageGen:progress', { ...progress, ...step });
  } catch (error) {
    console.error('[ImageGen] emitProgress failed:', error);
  }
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
