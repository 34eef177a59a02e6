/*
 * Turns a description into the rows of a node through the project's text model. The answer is
 * checked and made into rows first; only then are the old rows' edges removed and the new rows
 * stored, in one step.
 */
import { DYNAMIC_OUTPUT_PREFIX } from '#common/canvasNodeTypes';
import { clamp } from '#common/numbers';
import { askForList } from '../../engine/askForList';
import { type Job, requireModel } from '../../engine/executor';

export const MAX_ROWS = 20;

/**
 * A short random fraction is padded to eight characters: 0.5 is "0.i" in base 36 and gives
 * "i0000000".
 */
export function newRow(text = '') {
  return { id: Math.random().toString(36).slice(2, 10).padEnd(8, '0'), text };
}

/** Has the project's text model split a description into rows. Nothing changes unless its answer holds a list. */
export async function sliceByModel(
  { open, services }: Pick<Job, 'open' | 'services'>,
  nodeId: string,
  { description, count }: { description: string; count: number },
): Promise<void> {
  const model = requireModel(open.project, 'text');
  // NaN and 0 become 2, and 50 becomes 20.
  const wanted = clamp(Math.round(count) || 2, 2, MAX_ROWS);
  const system = `你是一个提示词工程助手。请将用户的描述拆分为恰好 ${wanted} 条独立的、详细的图片生成提示词。每条提示词应描述不同的场景、角度或方面，语言风格与用户输入保持一致。只输出 JSON 对象，格式为 {"prompts":["...","..."]}, 不要输出任何其他内容。`;
  const { list, isStructured } = await askForList(services, model, system, description);
  if (!list.length) throw new Error(isStructured ? 'AI 返回的 JSON 中找不到数组' : 'AI 未返回合法的 JSON');

  const asText = (item: unknown) => (item && typeof item === 'object' ? JSON.stringify(item) : String(item ?? ''));
  const rows = list.slice(0, MAX_ROWS).map((item) => newRow(asText(item).trim()));
  await open.inOneStep(async () => {
    // The old ids name the handles, so their edges go before the rows are replaced.
    for (const { id } of open.getNode(nodeId)?.data.rows ?? [])
      await open.removeEdgesByHandle(nodeId, DYNAMIC_OUTPUT_PREFIX + id);
    await open.patchNodeData(nodeId, { rows });
  });
}
