// Pictures from a prompt, with or without reference pictures: at once, or as a task that is asked about.
import type { GatewayImage, ImageTaskStatus } from '#common/cloud/gateway';
import { drawnPath, hashOf } from '../files/addresses';
import { readStoredFile } from '../files/files';
import { editPicture, type Size } from '../files/pictures';
import type { Call, Routes } from '../http/call';
import { Refusal } from '../http/errors';
import { isNumber, isText, listOf, optional } from '../http/fields';
import { newId } from '../ids';
import { stageOf, startTask, type Task } from '../tasks';
import { chargeHold } from '../wallet';
import { findModel, holdCost, releaseWhenClosed, requireRight } from './gateway';
import { accountOf } from './signIn';

/** How models answer; the others send the picture itself. */
const ANSWERS: Record<string, 'task' | 'url'> = { 'gpt-image-2': 'task', 'seedream-4': 'url' };
/**
 * Applies to each side on its own: 8192x8192 passes and 8193x1 does not.
 */
const MAX_SIDE = 8192;
const MAX_PICTURES = 10;

/**
 * `pictures` holds paths, not bytes; `getStatus` reads the files when it is asked for the result.
 */
interface ImageTask extends Task {
  kind: 'image';
  pictures: string[];
}

function readSize(size: string): Size {
  // A size that does not match gives an empty list, so both sides are undefined and are refused
  // together with zeros.
  const [, width, height] = (/^(\d+)x(\d+)$/.exec(size) ?? []).map(Number);
  if (!width || !height || Math.max(width, height) > MAX_SIDE) throw new Refusal(400, 'invalid size');
  return { width, height };
}

interface Wish {
  prompt: string;
  size: Size;
  reference?: Buffer;
  mask?: Buffer;
}

/** Draws one picture and returns its path. What follows from the prompt alone is drawn when it is fetched. */
async function makePicture(call: Call, { prompt, size, reference, mask }: Wish, index: number): Promise<string> {
  // The index makes the texts of one request differ, as in "cat#0" and "cat#1", while the same
  // request gives the same texts again.
  const text = `${prompt}#${index}`;
  // A mask matters only together with a reference, as this path does not use it.
  if (!reference) return drawnPath(text, size.width, size.height);
  const bytes = await editPicture({ hash: hashOf(text), size, reference, mask });
  return call.state.files.add(bytes, 'image/png', 'png');
}

async function asBase64(call: Call, paths: string[]): Promise<GatewayImage[]> {
  const files = await Promise.all(paths.map((path) => readStoredFile(call.state.files, path)));
  return files.map(({ bytes }) => ({ b64_json: bytes.toString('base64') }));
}

async function makeImages(call: Call): Promise<object> {
  const account = accountOf(call);
  const fields = call.fields({
    model: isText,
    prompt: isText,
    n: optional(isNumber),
    size: optional(isText),
    cloud_model_id: optional(isNumber),
    images: optional(listOf(isText)),
    mask: optional(isText),
  });
  requireRight(account, 'allow_image_gen');
  const model = findModel(call.state, fields, ['image']);
  const size = readSize(fields.size ?? '1024x1024');
  // Brings the number into range instead of refusing it: 0 becomes 1, 2.7 becomes 2 and 50 becomes
  // 10.
  const count = Math.min(Math.max(1, Math.floor(fields.n ?? 1)), MAX_PICTURES);
  // Held before the drawing starts, so a request that cannot be paid for does no work.
  const hold = holdCost(call.state, account, model, { pictures: count });
  releaseWhenClosed(call, account, hold);

  const decode = (base64: string | undefined) => (base64 ? Buffer.from(base64, 'base64') : undefined);
  // Only the first of the `images` is used. An empty string counts as no picture.
  const wish = { prompt: fields.prompt, size, reference: decode(fields.images?.[0]), mask: decode(fields.mask) };
  const pictures = await Promise.all(Array.from({ length: count }, (_, index) => makePicture(call, wish, index)));
  // The client may have left while the pictures were drawn, and its hold is then released.
  // Stopping here keeps a task from starting on that hold.
  call.closed.throwIfAborted();

  const remark = `image ${model.name}`;
  const way = ANSWERS[model.model_id];
  if (way === 'task') {
    const id = `img-${newId()}`;
    // The hold goes along with the task and is not charged here, since the answer holds only the
    // task's id.
    startTask<ImageTask>(call.state, { id, kind: 'image', account, hold, remark, pictures });
    return { task_id: id };
  }
  const data = way === 'url' ? call.withAddresses(pictures.map((url) => ({ url }))) : await asBase64(call, pictures);
  call.closed.throwIfAborted();
  // Charged after the last step that can fail, so a picture that cannot be read or a closed
  // request costs nothing.
  chargeHold(account, hold, remark);
  return { created: Math.floor(Date.now() / 1000), data };
}

async function getStatus(call: Call, id: string): Promise<ImageTaskStatus> {
  const account = accountOf(call);
  const task = call.state.tasks.get(id);
  // A task of another account gets the same answer as one that does not exist, so ids reveal
  // nothing about other accounts.
  if (task?.kind !== 'image' || task.account !== account) throw new Refusal(404, '任务不存在');
  const status = stageOf(call.state, task).status as ImageTaskStatus['status'];
  if (status === 'failed') return { status, error: task.error ?? '图片生成失败，请稍后重试' };
  if (status !== 'completed') return { status };
  // The files are read again each time a finished task is asked about. Before that, the status
  // goes out alone.
  return { status, result: { data: await asBase64(call, (task as ImageTask).pictures) } };
}

export const imageRoutes: Routes = {
  'POST /api/gateway/images/generations': makeImages,
  'POST /api/gateway/images/edits': makeImages,
  'GET /api/gateway/images/status/{task_id}': getStatus,
};
