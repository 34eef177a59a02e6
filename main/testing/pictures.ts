// Pictures made on the spot. What is answered can still be drawn on, and encoded in any format.
import sharp, { type Color } from 'sharp';

export function plainPicture(width: number, height: number, background: Color, channels: 3 | 4 = 3) {
  return sharp({ create: { width, height, channels, background } });
}

/** Its file is as large as a photo's, and the larger the stronger the grain. */
export function grainyPicture(width: number, height: number, sigma: number) {
  const noise = { type: 'gaussian', mean: 128, sigma } as const;
  return sharp({ create: { width, height, channels: 3, background: 'grey', noise } });
}
