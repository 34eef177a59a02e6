import sharp from 'sharp';

/** A PNG that is not the stock icon. */
export function iconOf(width: number, height = width): Promise<Buffer> {
  return sharp({ create: { width, height, channels: 3, background: '#2f6fed' } })
    .png()
    .toBuffer();
}
