// The rules of rounded corners and margins.
import { clampNumber } from '#common/numbers';
import type { Corner } from '#shell/pictures/surface';

export const cornerOptions = [
  { key: 'topLeft', label: '左上角' },
  { key: 'topRight', label: '右上角' },
  { key: 'bottomRight', label: '右下角' },
  { key: 'bottomLeft', label: '左下角' },
] as const;

export const edgeOptions = [
  { key: 'top', label: '上边距' },
  { key: 'right', label: '右边距' },
  { key: 'bottom', label: '下边距' },
  { key: 'left', label: '左边距' },
] as const;

export type Edge = (typeof edgeOptions)[number]['key'];

/** Of one edge, and of two opposite ones together: something of the picture always remains. */
export const cornerMaxPadding = 99;

const OPPOSITE: Record<Edge, Edge> = { top: 'bottom', right: 'left', bottom: 'top', left: 'right' };

export interface CornerSettings {
  /** In the picture's own pixels */
  radius: Record<Corner, number>;
  radiusLinked: Record<Corner, boolean>;
  linkedRadius: number;
  /** In per cent of the picture's width or height */
  padding: Record<Edge, number>;
  paddingLinked: Record<Edge, boolean>;
  linkedPadding: number;
  backgroundMode: 'transparent' | 'color';
  backgroundColor: string;
}

export function startSettings(): CornerSettings {
  return {
    radius: { topLeft: 0, topRight: 0, bottomRight: 0, bottomLeft: 0 },
    radiusLinked: { topLeft: true, topRight: true, bottomRight: true, bottomLeft: true },
    linkedRadius: 0,
    padding: { top: 0, right: 0, bottom: 0, left: 0 },
    paddingLinked: { top: true, right: true, bottom: true, left: true },
    linkedPadding: 0,
    backgroundMode: 'transparent',
    backgroundColor: '#ffffff',
  };
}

/** The edited edge gives way to the opposite one. */
export function paddingWithin(padding: CornerSettings['padding'], edited: Edge) {
  return clampNumber(
    padding[edited],
    0,
    cornerMaxPadding - clampNumber(padding[OPPOSITE[edited]], 0, cornerMaxPadding),
  );
}

/** A copy with every value in its range; where two margins are too much, top and right are cut. */
export function normalizeAllCornerSettings(settings: CornerSettings, maxRadius: number): CornerSettings {
  const radius = { ...settings.radius };
  const padding = { ...settings.padding };
  for (const { key } of cornerOptions) radius[key] = clampNumber(radius[key], 0, maxRadius);
  for (const { key } of edgeOptions) padding[key] = paddingWithin(padding, key);
  return { ...settings, radius, padding, linkedRadius: clampNumber(settings.linkedRadius, 0, maxRadius) };
}

export const hasPadding = ({ padding }: CornerSettings) => Object.values(padding).some((margin) => margin > 0);

export function hasCornerSettings(settings: CornerSettings) {
  const isRounded = Object.values(settings.radius).some((radius) => radius > 0);
  return isRounded || hasPadding(settings) || settings.backgroundMode === 'color';
}
