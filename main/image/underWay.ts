// The pictures that are being made now, for pages that have not ordered them themselves.
import type { AskingWindow } from '#common/protocol/operations';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { getGeneration, getListedGeneration } from './generations';
import { beginningOf, type Picture, type Run } from './makePictures';
import { writeInTurn } from './writeInTurn';

/** By `genId` */
const underWay = new Map<string, { run: Run; picture: Picture; ended: Promise<unknown> }>();

export function isUnderWay(genId: string): boolean {
  return underWay.has(genId);
}

export async function whileUnderWay<T>(run: Run, ended: Promise<T>): Promise<T> {
  for (const picture of run.pictures) underWay.set(picture.genId, { run, picture, ended });
  try {
    return await ended;
  } finally {
    for (const { genId } of run.pictures) underWay.delete(genId);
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
export async function awaitGeneration(genId: string): Promise<ImageGeneration | null> {
  await underWay.get(genId)?.ended;
  return writeInTurn(() => getGeneration(genId));
}
