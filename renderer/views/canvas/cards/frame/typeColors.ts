import { getNodeTypeDef } from '#common/canvasNodeTypes';

/** The same in both schemes, because it tells the type. Types that are unknown here are grey. */
export function colorOf(type: string): string {
  return getNodeTypeDef(type)?.color ?? '#94a3b8';
}

export function tintOf(type: string): string {
  return `${getNodeTypeDef(type)?.color ?? '#cbd5e1'}40`;
}
