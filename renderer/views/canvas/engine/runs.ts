// Runs of a whole project and of single nodes. Each holds its project until it ends, wherever the user goes.

import { messageOf } from '#common/errors';
import { entryOf } from '#common/loose';
import type { CanvasNode } from '#common/records/canvas';
import { currentLogin } from '#shell/cloud/token';
import { translateError } from '#shell/errorMessages';
import { endSingleRuns, endWorkflow, type ScheduledStatus, workflowRun } from '#shell/stores/workflowRun';
import type { OpenProject } from '../project/openProject';
import type { EngineServices } from './executor';
import { EXECUTORS, RESUMERS } from './executors/index';
import { checkRequiredInputs, getPredecessors, planRun } from './graphRules';
import { runSchedule } from './scheduler';
import { ENGINE_SERVICES } from './services';
import { getUpstreamData } from './upstream';
import { hasOpenVideo } from './video/following';

export interface RunResult {
  ok: boolean;
  message: string;
}

const REASONS = { blocked: '上游节点执行失败', skipped: '已取消' };

/** Does the node's work. A failure is written into the node; only a failure of that write rises. */
async function executeNode(
  open: OpenProject,
  node: CanvasNode,
  services: EngineServices,
  execute = entryOf(EXECUTORS, node.type),
): Promise<'done' | 'error'> {
  const release = open.hold(node.id);
  try {
    const upstream = getUpstreamData(open, node.id);
    await execute?.({ node, upstream, open, services, login: currentLogin() });
    return 'done';
  } catch (error) {
    await open.patchNodeData(node.id, { status: 'error', error: messageOf(error) || '未知错误' });
    return 'error';
  } finally {
    release();
  }
}

async function launch(open: OpenProject, id: string, services: EngineServices): Promise<ScheduledStatus> {
  const node = open.getNode(id);
  if (!node) return 'skipped';
  const missing = checkRequiredInputs(open, node);
  if (!missing) return executeNode(open, node, services);
  await open.patchNodeData(id, { status: 'blocked', error: missing });
  return 'blocked';
}

/** Such nodes are done at once, and take no place. */
function onlyHoldsValue(node?: CanvasNode): boolean {
  if (node?.type === 'textInput') return Boolean(node.data.text);
  if (node?.type === 'refImage') return Boolean(node.data.image_data || node.data.image_path);
  return node?.type === 'promptSlice' && Boolean(node.data.rows?.length);
}

function summarize(statuses: ScheduledStatus[]): RunResult {
  const count = (wanted: ScheduledStatus) => statuses.filter((status) => status === wanted).length;
  if (!count('error') && !count('blocked')) return { ok: true, message: `${count('done')} 个节点完成` };
  return { ok: false, message: `${count('done')} 个完成，${count('error')} 个失败，${count('blocked')} 个阻塞` };
}

async function runAll(open: OpenProject, services: EngineServices): Promise<RunResult> {
  const statuses = new Map<string, ScheduledStatus>(
    planRun(open).map((id) => [id, onlyHoldsValue(open.getNode(id)) ? 'done' : 'pending']),
  );
  workflowRun.nodeStatuses = statuses;
  await runSchedule({
    statuses,
    predecessors: getPredecessors(open),
    limit: Math.max(1, Number(open.project.concurrency) || 1),
    isCancelled: () => workflowRun.cancelRequested,
    launch: (id) => launch(open, id, services),
    passOver: (id, status) => open.patchNodeData(id, { status, error: REASONS[status] }),
  });
  return summarize([...statuses.values()]);
}

/** Runs the nodes that the project has now. Never fails: the result tells. */
export async function runWorkflow(open: OpenProject, services = ENGINE_SERVICES): Promise<RunResult> {
  if (workflowRun.workflowRunning) return { ok: false, message: '工作流正在运行中' };
  if (workflowRun.activeSingleRuns.size) return { ok: false, message: '有节点正在单独执行，请稍候' };
  const release = open.hold();
  workflowRun.workflowRunning = true;
  workflowRun.runningProjectId = open.project.id;
  workflowRun.refImageWarnings = [];
  try {
    await open.storeEdits();
    return await runAll(open, services);
  } catch (error) {
    return { ok: false, message: translateError(messageOf(error, '工作流执行失败')) };
  } finally {
    endWorkflow(open.project.id);
    release();
  }
}

/** Any number of nodes may work alone, but each only once at a time, and none beside a whole run. */
export async function workAlone(nodeId: string, work: () => Promise<void>): Promise<void> {
  if (workflowRun.workflowRunning || workflowRun.activeSingleRuns.has(nodeId)) return;
  await keepRunsAway(nodeId, work);
}

/** No whole run begins until the node's work has ended, or the node is deleted. */
async function keepRunsAway(nodeId: string, work: () => Promise<unknown>): Promise<void> {
  workflowRun.activeSingleRuns = new Set([...workflowRun.activeSingleRuns, nodeId]);
  try {
    await work();
  } finally {
    endSingleRuns([nodeId]);
  }
}

/** Runs one node with what its neighbours hold now. */
export function executeSingleNode(open: OpenProject, nodeId: string, services = ENGINE_SERVICES): Promise<void> {
  return workAlone(nodeId, async () => {
    workflowRun.refImageWarnings = [];
    await open.storeEdits();
    const node = open.getNode(nodeId);
    if (!node) return;
    const missing = checkRequiredInputs(open, node);
    if (missing) await open.patchNodeData(nodeId, { status: 'error', error: missing });
    else await executeNode(open, node, services);
  });
}

function hasOpenOrder({ type, data }: CanvasNode): boolean {
  return type === 'aiVideo' ? hasOpenVideo(data) : data.status === 'running' && Boolean(data.order_id);
}

/**
 * Brings the nodes what they have ordered from earlier pages. The runs themselves do not go on. Answers the nodes that it
 * waits for: nothing has interrupted those.
 */
export function resumeOrders(open: OpenProject, services: EngineServices): CanvasNode[] {
  const waiting: CanvasNode[] = [];
  for (const node of open.nodes) {
    const resume = entryOf(RESUMERS, node.type);
    if (!resume || !hasOpenOrder(node) || open.isWorkingOn(node.id)) continue;
    waiting.push(node);
    const work = () => executeNode(open, node, services, resume);
    keepRunsAway(node.id, work).catch(() => {}); // the next opening resumes it again
  }
  return waiting;
}
