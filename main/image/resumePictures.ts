// Pictures that outlive the application: their services go on making them, and a later start brings them.
import { clamp } from '#common/numbers';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { awaitOrderAgain } from '#main/canvas/nodes';
import { leaveToNextStart } from '#main/core/lastingTasks';
import { awaitImageTask } from './clients/callImageAPI';
import { makePictures, type Run } from './makePictures';
import { listTasksOf, type OrderedTask } from './openTasks';
import { IMAGE_TIMING, type Timing } from './transport/timing';
import { isUnderWay, whileUnderWay } from './underWay';
import { writeInTurn } from './writeInTurn';

/** At least, also for what is overdue: its service may never end it, and no workflow runs while a card waits. */
const LOOK_MS = 120_000;

let showInConversation = (_conversationId: string, _image: ImageGeneration) => {};

/** Called once at start: the agents show such a picture in the conversation in which they have promised it. */
export function onLatePicture(show: typeof showInConversation): void {
  showInConversation = show;
}

/**
 * Takes up what this account has paid for and has not got, or without one what the user's own services are making. It
 * only asks for the tasks: nothing is ordered anew.
 */
export function resumePictures(accountId = 0, limits = IMAGE_TIMING): void {
  for (const task of listTasksOf(accountId)) {
    if (isUnderWay(task.generation_id)) continue;
    bring(task, limits).catch((error) => console.error('[ImageGen] A picture was not taken up:', error));
  }
}

async function bring(task: OrderedTask, limits: Timing): Promise<void> {
  const { generation_id: genId, canvas_node_id: nodeId, conversation_id: conversationId } = task;
  const run = runOf(task, limits);
  const made = whileUnderWay(run, makePictures(run));
  if (nodeId) awaitOrderAgain(nodeId, genId);
  const [image] = await made;
  if (conversationId && image?.status === 'done') await writeInTurn(() => showInConversation(conversationId, image));
}

/** A run like that in which it was ordered, but one that only asks for the task */
function runOf(task: OrderedTask, limits: Timing): Run {
  const { model_provider_id: providerId, model_id: modelId, prompt, size, quality, session_id: sessionId } = task;
  const conversationId = task.conversation_id;
  const left = Date.parse(task.created_at) + limits.maxWaitMs - Date.now();
  const timing = { ...limits, maxWaitMs: clamp(left, LOOK_MS, limits.maxWaitMs) }; // the clock may have been set back
  return {
    pictures: [{ index: 0, genId: task.generation_id }],
    providerId,
    order: { modelId, prompt, size, quality, refImages: [], timing },
    ask: () => awaitImageTask(providerId, task, timing).catch(leaveToNextStart),
    output: { sessionId, canvasProjectId: task.canvas_project_id, canvasNodeId: task.canvas_node_id },
    omitRefImages: true,
    progress: { source: conversationId ? 'chat' : 'image-gen', conversationId, sessionId, total: 1, completed: 0 },
  };
}
