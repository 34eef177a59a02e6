/*
 * Merges the preset lists into one and gives each preset its category. In the mixed part a preset
 * is placed by its index divided by the length of its own list, so lists of any length spread over
 * the whole: the second of 4 stands at 0.25, the second of 10 at 0.1.
 */
import { amusement } from './amusement';
import { business } from './business';
import { characters } from './characters';
import { learning } from './learning';
import { life } from './life';
import { office } from './office';
import type { Preset } from './preset';
import { technology } from './technology';
import { textTools } from './textTools';
import { writing } from './writing';

export interface BuiltinPreset extends Preset {
  category: string;
}

/**
 * The order matters: the first preset of each list has place 0, and the stable sort keeps such
 * ties in this order.
 */
const MIXED: [category: string, presets: Preset[]][] = [
  ['工具效率', textTools],
  ['写作翻译', writing],
  ['教育学术', learning],
  ['生活健康', life],
  ['角色扮演', characters],
  ['职业商业', business],
  ['娱乐创意', amusement],
  ['技术设计', technology],
];

/** Who scrolls through all of them meets every category again and again; the office experts close the list. */
export const builtinPresets: BuiltinPreset[] = [
  ...MIXED.flatMap(([category, presets]) =>
    presets.map((preset, index) => ({ place: index / presets.length, preset: { ...preset, category } })),
  )
    .sort((a, b) => a.place - b.place)
    .map(({ preset }) => preset),
  ...office.map((preset) => ({ ...preset, category: '办公专家' })),
];
