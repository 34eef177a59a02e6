// Orders a video from the cloud. A browser sends a request again when its connection breaks before the answer, and the
// user would pay for two videos; the back end's client never does. It also records the task, which is then followed
// although the page that ordered it has been reloaded.
import type { CloudVideoTask, VideoTaskRequest } from '#common/cloud/video';
import { parseRecord, textOf } from '#common/loose';
import type { CardOfVideo } from '#common/records/videoGeneration';
import { getNode, noteVideoTask } from '#main/canvas/nodes';
import { cloudUrl, fetchWithCloudAuth } from '#main/cloud/cloudLogin';
import { writeBehindGate } from '#main/core/gate';
import { isTimeLimit } from '#main/core/timeLimit';
import { syncCloudTask } from './sync';

const LIMIT_MS = 60_000;
const LOOK_FIRST = '任务可能已创建，请先查看最近任务';

/** By canvas node, the orders that are on their way */
const underWay = new Map<string, Promise<unknown>>();

/** Fails with a text to show: the cloud's reason, or that the task may exist although no answer came. */
export function submitVideoTask(request: VideoTaskRequest, card?: CardOfVideo): Promise<{ task: CloudVideoTask }> {
  const ordered = order(request, card);
  if (!card) return ordered;
  underWay.set(card.canvasNodeId, ordered);
  return ordered.finally(() => underWay.delete(card.canvasNodeId));
}

/** The task that a canvas node has, once none is being ordered for it: for a page that has not ordered it itself. */
export async function awaitVideoOrder(nodeId: string): Promise<string> {
  await underWay.get(nodeId)?.catch(() => {}); // whoever has ordered hears of that
  return getNode(nodeId)?.data.cloud_task_id ?? '';
}

async function order(request: VideoTaskRequest, card?: CardOfVideo): Promise<{ task: CloudVideoTask }> {
  const { ok, status, answer } = await send(request).catch((cause) => {
    if (isTimeLimit(cause)) throw new Error(`提交超时，${LOOK_FIRST}`, { cause });
    // The client's own failures are of this type. Any other comes from the login, and then nothing was ordered.
    if (cause instanceof TypeError) throw new Error(`未收到云端的回应，${LOOK_FIRST}`, { cause });
    throw cause;
  });
  if (!ok) throw new Error(textOf(answer?.error) || `服务器错误 (${status})`);
  if (!answer) throw new Error(`服务器返回了无效的响应，${LOOK_FIRST}`);
  const { task } = answer as { task: CloudVideoTask };
  const recorded = writeBehindGate(() => {
    const isOfCard = card && task.id && noteVideoTask(card.canvasNodeId, task.id);
    syncCloudTask({ task, ...(isOfCard && card) });
  });
  await recorded.catch((cause) => console.warn('[VideoGen] An order was not recorded:', cause));
  return { task };
}

async function send(request: VideoTaskRequest) {
  const response = await fetchWithCloudAuth(cloudUrl('/client/videos/tasks'), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(request),
    timeoutMs: LIMIT_MS,
  });
  return { ok: response.ok, status: response.status, answer: parseRecord(await response.text()) };
}
