// A story becomes shots.

import { membersOf, numberOf, textOf } from '#common/loose';
import { askForList } from '../askForList';
import { type Executor, markRunning, requireModel } from '../executor';
import { upstreamTextOr } from '../upstream';

/**
 * Counts entries of the model's list, also those that are dropped later for want of a prompt.
 */
const MAX_SHOTS = 30;
const STORYBOARD_SYSTEM_PROMPT =
  '你是影视分镜策划师。请把用户提供的小说/剧情文本拆分成镜头列表，每个镜头输出一句可直接用于生图/生视频的中文画面提示词。只输出 JSON 对象 {"shots":[{"scene_index":1,"prompt":"...","shot_size":"","camera":"","mood":""}]}，不要其他内容。';

/** Its id comes from its place in the model's list, so the connections of an earlier run find it again. */
function toShot(entry: unknown, index: number) {
  // An entry may be a bare string, which then is the prompt itself.
  const written = typeof entry === 'string' ? { prompt: entry } : membersOf(entry);
  return {
    id: `s${index}`,
    scene_index: numberOf(written.scene_index) || index + 1,
    prompt: textOf(written.prompt || written.描述 || written.提示词).trim(),
    shot_size: textOf(written.shot_size),
    camera: textOf(written.camera),
    mood: textOf(written.mood),
  };
}

/**
 * Replaces the node's shots only when at least one usable shot came back. Each failure before that
 * throws and leaves the earlier shots as they were.
 */
export const executeStoryboardNode: Executor = async (job) => {
  const { node, upstream, open, services } = job;
  const model = requireModel(open.project, 'text');
  const story = upstreamTextOr(upstream, node.data.text);
  if (!story) throw new Error('智能分镜需要输入：请连接文本节点或在节点中填写小说/剧情');
  await markRunning(job);

  const { list } = await askForList(services, model, STORYBOARD_SYSTEM_PROMPT, story);
  if (!list.length) throw new Error('AI 未返回有效分镜');
  // The filter must come after the numbering: ids and default scene numbers are taken from places
  // in the model's list. If the second of three entries is blank, s0 and s2 remain, and what is
  // connected to s2 does not slide to another shot.
  const shots = list
    .slice(0, MAX_SHOTS)
    .map(toShot)
    .filter(({ prompt }) => prompt);
  if (!shots.length) throw new Error('AI 返回中未找到可用镜头提示词');
  await open.patchNodeData(node.id, { status: 'done', shots });
  // Reached only once the shots are stored, so a reply without usable shots is not recorded here.
  services.recordUsage('chat', model);
};
