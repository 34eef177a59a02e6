/**
 * Lists the blend modes for stickers as one flat array, each with its label and group. The keys
 * are the canvas's own composite operations, so a value can be set on an object as it stands.
 */
const COMMON = {
  'source-over': '正常',
  multiply: '正片叠底',
  screen: '滤色',
  overlay: '叠加',
  'soft-light': '柔光',
  difference: '差值',
};

const MORE = {
  darken: '变暗',
  lighten: '变亮',
  'color-dodge': '颜色减淡',
  'color-burn': '颜色加深',
  'hard-light': '强光',
  exclusion: '排除',
  hue: '色相',
  saturation: '饱和度',
  color: '颜色',
  luminosity: '明度',
};

/**
 * Options keep the order in which the labels are written above.
 */
const optionsOf = (group: string, labels: Partial<Record<GlobalCompositeOperation, string>>) =>
  Object.entries(labels).map(([value, label]) => ({ value: value as GlobalCompositeOperation, label, group }));

export const BLEND_MODES = [...optionsOf('常用', COMMON), ...optionsOf('更多', MORE)];
