// Draws, edits and cuts out pictures. The image library is loaded when the first picture is asked for.
import type { Sharp } from 'sharp';
import { decodeBmp, isBmp } from '#common/pictures/bmp';
import { Refusal } from '../http/errors';
import { drawScene } from './scene';

export interface Size {
  width: number;
  height: number;
}

const loadSharp = async () => (await import('sharp')).default;

export async function drawPicture(hash: string, { width, height }: Size): Promise<Buffer> {
  const sharp = await loadSharp();
  return sharp(Buffer.from(drawScene(hash, width, height)))
    .png({ compressionLevel: 3 })
    .toBuffer();
}

/** Decodes a picture whole, so that a damaged one is refused before any work with it. */
async function openPicture(bytes: Uint8Array): Promise<Sharp> {
  const sharp = await loadSharp();
  try {
    if (isBmp(bytes)) {
      const { data, width, height } = decodeBmp(bytes);
      return sharp(data, { raw: { width, height, channels: 4 } });
    }
    const { data, info } = await sharp(bytes).rotate().raw().toBuffer({ resolveWithObject: true });
    return sharp(data, { raw: info });
  } catch {
    throw new Refusal(422, '无法识别的图片');
  }
}

interface Edit {
  hash: string;
  size: Size;
  reference: Uint8Array;
  mask?: Uint8Array;
}

/** Without a mask the reference stands in the middle of a new picture; with one only the white area is drawn anew. */
export async function editPicture({ hash, size, reference, mask }: Edit): Promise<Buffer> {
  const sharp = await loadSharp();
  const scene = sharp(await drawPicture(hash, size));
  const shown = await openPicture(reference);
  if (!mask) {
    const { width, height } = size;
    const box = { width: Math.ceil(width * 0.6), height: Math.ceil(height * 0.6) };
    const middle = await shown
      .resize({ ...box, fit: 'inside' })
      .png()
      .toBuffer();
    return scene
      .composite([{ input: middle }])
      .png({ compressionLevel: 3 })
      .toBuffer();
  }
  const exactly = { ...size, fit: 'fill' } as const;
  const white = await (await openPicture(mask))
    .flatten({ background: '#000' })
    .resize(exactly)
    .toColourspace('b-w')
    .raw()
    .toBuffer();
  const painted = await sharp(await scene.removeAlpha().raw().toBuffer(), { raw: { ...size, channels: 3 } })
    .joinChannel(white, { raw: { ...size, channels: 1 } })
    .png()
    .toBuffer();
  return sharp(await shown.resize(exactly).png().toBuffer())
    .composite([{ input: painted }])
    .png({ compressionLevel: 3 })
    .toBuffer();
}

/** The picture at its own size, transparent outside an ellipse. */
export async function cutOut(bytes: Uint8Array): Promise<Buffer> {
  const sharp = await loadSharp();
  const picture = await (await openPicture(bytes)).ensureAlpha().png().toBuffer({ resolveWithObject: true });
  const { width, height } = picture.info;
  const ellipse = `<svg width="${width}" height="${height}"><ellipse cx="50%" cy="50%" rx="42%" ry="46%"/></svg>`;
  return sharp(picture.data)
    .composite([{ input: Buffer.from(ellipse), blend: 'dest-in' }])
    .png()
    .toBuffer();
}

const COLOURS: [limit: number, name: string][] = [
  [20, '红色'],
  [45, '橙色'],
  [70, '黄色'],
  [165, '绿色'],
  [200, '青色'],
  [255, '蓝色'],
  [290, '紫色'],
  [340, '粉色'],
  [360, '红色'],
];

function nameColour({ r, g, b }: { r: number; g: number; b: number }): string {
  const [max, min] = [Math.max(r, g, b), Math.min(r, g, b)];
  if (max - min < 28) return max > 190 ? '白色' : max < 70 ? '黑色' : '灰色';
  const sector = max === r ? (g - b) / (max - min) : max === g ? 2 + (b - r) / (max - min) : 4 + (r - g) / (max - min);
  const hue = (sector * 60 + 360) % 360;
  return COLOURS.find(([limit]) => hue < limit)?.[1] ?? '红色';
}

/** One sentence about a picture that can serve as a prompt: its shape and its main colour. */
export async function describePicture(bytes: Uint8Array): Promise<string> {
  const picture = await openPicture(bytes);
  const { width, height } = await picture.metadata();
  const { dominant } = await picture.stats();
  const shape = width > height ? '横幅' : width < height ? '竖幅' : '方形';
  return `一幅${shape}画面，以${nameColour(dominant)}为主色调，主体居中清晰，光线柔和，层次分明，背景简洁，细节丰富`;
}
