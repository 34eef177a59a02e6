interface CanvasFormat {
  name: string;
  /** What the image analysis calls the format, where that differs from `name`. */
  shortName?: string;
  width: number;
  height: number;
  viewbox: string;
}

function canvas(name: string, width: number, height: number): CanvasFormat {
  return { name, width, height, viewbox: `0 0 ${width} ${height}` };
}

/** The canvas formats of all tools; their order is that of lists in messages and of matching a viewBox to a key. */
export const CANVAS_FORMATS: ReadonlyMap<string, CanvasFormat> = new Map([
  ['ppt169', canvas('PPT 16:9', 1280, 720)],
  ['ppt43', canvas('PPT 4:3', 1024, 768)],
  ['wechat', { ...canvas('WeChat Header', 900, 383), shortName: 'WeChat' }],
  ['xiaohongshu', canvas('XHS', 1242, 1660)],
  ['moments', canvas('Moments', 1080, 1080)],
  ['story', canvas('Story', 1080, 1920)],
  ['banner', canvas('Banner', 1920, 1080)],
  ['a4', canvas('A4 Print', 1240, 1754)],
]);
