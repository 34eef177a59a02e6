// Takes stills from a video, with a player that stands in no page.
import { promiseTimeout } from '@vueuse/core';
import { encodeAsDataUri } from '#shell/pictures/pictureWorker';
import { referenceUrl } from '#shell/pictures/shownReference';
import { POOL_SIZE } from '#shell/pictures/workerPool';
import { computeTimes, type FrameOptions } from './frameTimes';

interface Frame {
  time: number;
  /** A PNG */
  dataUrl: string;
}

export const UNREADABLE_VIDEO = '无法加载视频（格式不支持或文件损坏）';

/** A hidden window presents no pictures, so none is awaited for longer. */
const PICTURE_WAIT_MS = 1000;
/** How long before a time the picture that shows at it may begin */
const PICTURE_SECONDS = 0.1;

/** Fails with that sentence when the player reports an error first. */
function untilEvent(video: HTMLVideoElement, name: string, failure: string): Promise<unknown> {
  const settled = new AbortController();
  return new Promise((resolve, reject) => {
    video.addEventListener(name, resolve, settled);
    video.addEventListener('error', () => reject(new Error(failure)), settled);
  }).finally(() => settled.abort());
}

/** Makes a move, and waits for its picture too: when the player reports its arrival, the old one may still stand. */
async function moveAndShow(video: HTMLVideoElement, time: number, move: () => Promise<unknown>) {
  const from = video.currentTime;
  let request = 0;
  const shown = new Promise<void>((resolve) => {
    request = video.requestVideoFrameCallback(function check(_now, { mediaTime }) {
      const isThere = Math.abs(mediaTime - time) <= Math.max(PICTURE_SECONDS, Math.abs(mediaTime - from));
      if (isThere) resolve();
      else request = video.requestVideoFrameCallback(check);
    });
  });
  try {
    await move();
    await Promise.race([shown, promiseTimeout(PICTURE_WAIT_MS)]);
  } finally {
    video.cancelVideoFrameCallback(request);
  }
}

function seek(video: HTMLVideoElement, time: number) {
  video.currentTime = time;
  return untilEvent(video, 'seeked', '视频 seek 失败');
}

const seekTo = (video: HTMLVideoElement, time: number) => moveAndShow(video, time, () => seek(video, time));

/** A copy in memory seeks fastest, and may be drawn wherever it came from. Without one, the address itself plays. */
async function toVideoSource(address: string): Promise<string> {
  const url = referenceUrl(address);
  try {
    const answer = await fetch(/^https?:/i.test(url) ? `/relay?${new URLSearchParams({ url })}` : url);
    return answer.ok ? URL.createObjectURL(await answer.blob()) : url;
  } catch {
    return url;
  }
}

function release(video: HTMLVideoElement) {
  URL.revokeObjectURL(video.src);
  video.removeAttribute('src');
  video.load();
}

/** A player with the first of the addresses that loads */
async function openVideo(addresses: string[]): Promise<HTMLVideoElement> {
  if (!addresses.length) throw new Error('缺少视频源');
  for (const address of addresses) {
    const video = Object.assign(document.createElement('video'), {
      muted: true,
      preload: 'auto',
      crossOrigin: 'anonymous',
    });
    video.src = await toVideoSource(address);
    try {
      await moveAndShow(video, 0, () => untilEvent(video, 'loadedmetadata', UNREADABLE_VIDEO));
      if (!video.videoWidth) throw new Error(UNREADABLE_VIDEO); // of a picture that it cannot decode, only the sound loads
      return video;
    } catch {
      release(video);
    }
  }
  throw new Error(UNREADABLE_VIDEO);
}

/** A browser's recording names no duration until it has been sought to its end. */
async function readDuration(video: HTMLVideoElement): Promise<number> {
  if (video.duration === Infinity) await seek(video, Number.MAX_SAFE_INTEGER);
  if (video.duration === Infinity) throw new Error('无法读取视频时长');
  return video.duration;
}

async function* drawFrames(video: HTMLVideoElement, times: number[]) {
  const surface = new OffscreenCanvas(video.videoWidth, video.videoHeight);
  const context = surface.getContext('2d', { willReadFrequently: true }); // every frame is read back
  if (!context) throw new Error('无法创建画布上下文');
  const encoding: Promise<Frame>[] = [];
  for (const time of times) {
    // Workers encode the earlier frames meanwhile; none waits for a worker, since each is as large as the video.
    await seekTo(video, time);
    if (encoding.length === POOL_SIZE) yield* encoding.splice(0, 1);
    context.drawImage(video, 0, 0, surface.width, surface.height);
    const frame = encodeAsDataUri(surface).then((dataUrl) => ({ time, dataUrl }));
    frame.catch(() => {}); // it is awaited later
    encoding.push(frame);
  }
  yield* encoding;
}

/** In time order, each as soon as it is there. `addresses` are stored paths or web addresses of one and the same video. */
export async function* extractFrames(addresses: string[], options: FrameOptions): AsyncGenerator<Frame> {
  const video = await openVideo(addresses);
  try {
    yield* drawFrames(video, computeTimes(await readDuration(video), options));
  } finally {
    release(video);
  }
}
