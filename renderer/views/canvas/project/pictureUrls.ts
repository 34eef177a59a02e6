// New key frames get the file names of the old ones, and a page goes on showing what it once loaded from an address.
import { shallowReactive } from 'vue';
import { makerOf } from '#common/canvasFileNames';
import { storedFileUrl } from '#common/localFile';
import { referenceUrl } from '#shell/pictures/shownReference';

/** For each node, how often its files were replaced while these pages live */
const versions = shallowReactive(new Map<string, number>());

/** Every card that shows a file of this node loads it again. */
export function noteReplacedFiles(nodeId: string): void {
  versions.set(nodeId, (versions.get(nodeId) ?? 0) + 1);
}

/** The id of the node whose run, or user, brought the picture; empty for one from elsewhere, such as a data URL */
export function bringerOf(image: string): string {
  return image.startsWith('canvas/') ? makerOf(image) : '';
}

/** The address under which a card shows a picture of the canvas */
export function pictureUrl(image: string): string {
  const v = versions.get(bringerOf(image));
  return v ? storedFileUrl(image, { v }) : referenceUrl(image);
}
