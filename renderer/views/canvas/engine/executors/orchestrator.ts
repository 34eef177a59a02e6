// One demand becomes a set of picture prompts on the canvas. The pictures are made by the next run.
import { messageOf } from '#common/errors';
import { textOf } from '#common/loose';
import type { ChosenModel } from '#shell/models/chosenModel';
import { type Executor, type Job, requireModel } from '../executor';
import { extractJson } from '../extractJson';
import { expandQuickPlanToCanvas } from '../plan/expansion';
import { buildQuickPlanPrompt } from '../plan/planPrompt';
import { buildQuickFallbackPlan, formatQuickPlan, normalizeQuickPlan, type QuickPlan } from '../plan/plans';
import { countCreatedNodes, type QuickSettings, readQuickSettings } from '../plan/settings';
import {
  extractRecognitionProductSummaryField,
  extractRecognitionProductType,
  hasSpecificProductHint,
} from '../plan/textRules';
import { getUpstreamImageSources } from '../upstream';

/**
 * Blank texts are dropped, so `[' ', '壶 ']` gives `壶`, and blank input alone gives an empty result
 * that the caller can test for.
 */
function joinParagraphs(texts: string[]): string {
  const paragraphs = texts.map((text) => text.trim());
  return paragraphs.filter(Boolean).join('\n\n');
}

/**
 * Produces the plan in one of three ways: locally without asking the model, from the model's
 * reply, or locally after the model has failed. Missing demand or references throw before the
 * model is called.
 */
async function generateQuickPlan(job: Job, model: ChosenModel, settings: QuickSettings): Promise<QuickPlan> {
  const { node, upstream, open, services } = job;
  const demand = joinParagraphs([textOf(node.data.instruction), ...upstream.demandTexts]);
  if (!demand) throw new Error('快捷编排需要需求文本：请填写需求或连接上游文本节点');
  if (settings.usesReferences && !getUpstreamImageSources(open, node.id).length) {
    throw new Error('当前快捷模式需要可用参考图：请先连接参考图节点或上游图片结果，并确保节点内已有图片');
  }

  // Recognition texts are kept apart from the demand. Just the product type drawn from their
  // summary goes into the prompt, so other details of the picture do not leak into it.
  const summary = extractRecognitionProductSummaryField(joinParagraphs(upstream.recognitionTexts));
  const productType = extractRecognitionProductType(summary);
  const namesProduct = Boolean(productType) || hasSpecificProductHint(demand);
  // The model cannot see the references: without a product in words, it could only guess one.
  if (settings.usesReferences && !namesProduct) return buildQuickFallbackPlan(settings);

  const { system, user } = buildQuickPlanPrompt(settings, demand, productType);
  try {
    const messages = [
      { role: 'system' as const, content: system },
      { role: 'user' as const, content: user },
    ];
    const reply = await services.callModel(model, messages, { notifyStream: false });
    // Reading the reply is inside the `try` as well, so an answer that cannot be parsed is handled
    // like a failed call.
    return normalizeQuickPlan(extractJson(reply, { expect: 'object' }), settings);
  } catch (error) {
    const reasons = ['快捷编排模型生成方案失败，请检查文本模型配置或稍后重试', messageOf(error)];
    // When a product is known, a generic plan would lose it without notice, so the failure is
    // reported. An empty reason is filtered out, so that the message does not end in a colon.
    if (namesProduct) throw new Error(reasons.filter(Boolean).join('：'));
    console.warn('[Canvas] 快捷编排生成方案失败，使用本地快速方案:', error);
    return buildQuickFallbackPlan(settings);
  }
}

export const executeQuickOrchestrator: Executor = async (job) => {
  const { node, open, services } = job;
  // Never laid out twice, also when a run has since passed the node over: every picture would be paid for twice.
  if (countCreatedNodes(open, node.data)) return open.patchNodeData(node.id, { status: 'done', error: '' });
  await open.patchNodeData(node.id, { status: 'running', error: '', outputContent: '' });
  // Both models are required before planning. The image model is not used in this run, but the
  // picture nodes depend on it, and a plan without one would be paid for in vain.
  const model = requireModel(open.project, 'text');
  requireModel(open.project, 'image');

  const settings = readQuickSettings(node.data);
  const plan = await generateQuickPlan(job, model, settings);
  if (!open.getNode(node.id)) return; // deleted while the model wrote
  // The returned ids are stored with the plan's data, which is what the check at the top counts
  // from on the next run.
  const { nodeIds, edgeIds } = await expandQuickPlanToCanvas(job, plan, settings);
  await open.patchNodeData(node.id, {
    status: 'done',
    outputContent: formatQuickPlan(plan),
    plan_json: plan,
    created_node_ids: nodeIds,
    created_edge_ids: edgeIds,
  });
  services.recordUsage('chat', model);
};
