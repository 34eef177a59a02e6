import { TEMPLATE_LIMITS } from '#common/records/creativeTemplate';
import { loadAsDataUri } from '#shell/pictures/images';

export const PICK_HINT = '可从电脑选择，也可从图库选择已有图片';

/** The first pictures at the paths that can be read, as many as a template holds. */
export async function loadPictures(paths: string[], maxSize = 1024): Promise<string[]> {
  const pictures: string[] = [];
  for (const path of paths) {
    const [image] = await loadAsDataUri([path], { maxSize, quality: 0.85 });
    if (image) pictures.push(image.dataUri);
    if (pictures.length === TEMPLATE_LIMITS.pictures) break;
  }
  return pictures;
}

/** As many of the added ones as there is room for. */
export function withPictures(pictures: string[], added: string[]): string[] {
  return [...pictures, ...added].slice(0, TEMPLATE_LIMITS.pictures);
}

/** Stored files become data URLs, so that a creation keeps its references when the template changes or goes. */
export async function detachPictures(pictures: string[]): Promise<string[]> {
  const detached = pictures.map((picture) => (/^(https?|data):/i.test(picture) ? [picture] : loadPictures([picture])));
  return (await Promise.all(detached)).flat();
}
