// The mask as a picture: white where the model may paint, black where nothing may change.
import { createSurface } from '#shell/pictures/surface';
import type { BaseImage } from '../editor/baseImage';
import { paintObjects } from '../editor/exporting';
import { type ObjectRecord, reviveObject } from '../editor/objects';

function inBlackAndWhite(record: ObjectRecord) {
  const color = record.data?.role.endsWith('erase') ? '#000' : '#fff';
  const object = reviveObject(record);
  return object.set(object.fill ? 'fill' : 'stroke', color);
}

/** Of the picture's own size. `feather` is in scene units. */
export function generateMaskImage(records: ObjectRecord[], base: BaseImage, feather: number) {
  const hard = createSurface(base.size, '#000');
  paintObjects(hard, records.map(inBlackAndWhite), base);
  const mask = hard.canvas.transferToImageBitmap();
  if (!feather) return mask;
  const soft = createSurface(base.size, '#000');
  soft.filter = `blur(${Math.max(1, Math.round(feather / base.displayScale))}px)`;
  soft.drawImage(mask, 0, 0);
  mask.close();
  return soft.canvas.transferToImageBitmap();
}

/** The picture as it was, with the candidate stretched over it as far as the mask is bright. */
export function blendWithMask(before: ImageBitmap, candidate: ImageBitmap, mask: ImageBitmap) {
  const { width, height } = before;
  const context = createSurface(before);
  context.drawImage(mask, 0, 0, width, height);
  // A canvas masks by opacity, not by brightness.
  const coverage = context.getImageData(0, 0, width, height);
  const { data } = coverage;
  for (let red = 0; red < data.length; red += 4) data[red + 3] = data[red] ?? 0;
  context.putImageData(coverage, 0, 0);
  context.globalCompositeOperation = 'source-in';
  context.drawImage(candidate, 0, 0, width, height);
  context.globalCompositeOperation = 'destination-over';
  context.drawImage(before, 0, 0);
  return context.canvas.transferToImageBitmap();
}
