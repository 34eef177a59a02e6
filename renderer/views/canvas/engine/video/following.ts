// Brings each state of a cloud task into its node and into the video library, wherever the user is.
import type { CloudVideoTask } from '#common/cloud/video';
import { firstWebAddress } from '#common/paths';
import type { CanvasNode, NodeData, NodeStatus } from '#common/records/canvas';
import { buildSyncPayload } from '#views/video/tasks/syncInput';
import type { Job } from '../executor';
import type { TaskReport } from './poller';

type Place = Pick<Job, 'node' | 'open' | 'services'>;

/** Settles with the task's end: with "" when the video is there, and otherwise with the reason. */
type Ending = Promise<string>;

/** The error of a node that a run has given up waiting for. Its task goes on. */
export const TIMED_OUT = '视频生成超时';

export const WITHOUT_VIDEO: NodeData = {
  status: 'idle',
  error: '',
  cloud_task_id: '',
  result_path: '',
  video_url: '',
  cover_url: '',
};

/** The task that each node follows */
const followed = new WeakMap<CanvasNode, { taskId: string; ending: Ending }>();

function mapVideoNodeStatus({ status }: CloudVideoTask): NodeStatus {
  if (status === 'completed') return 'done';
  return status === 'failed' || status === 'canceled' ? 'error' : 'running';
}

/**
 * Answers the record, null when the user has deleted it, and nothing when the library failed: the node is written
 * all the same. A video whose node is gone belongs to the library alone.
 */
export async function syncVideoRecordForNode({ node, open, services }: Place, task: CloudVideoTask) {
  const owner = open.getNode(node.id) && { canvasProjectId: open.project.id, canvasNodeId: node.id };
  try {
    return await services.video.syncTask({ ...buildSyncPayload(task), ...owner });
  } catch (error) {
    console.warn('[Canvas] A video task was not mirrored:', error);
    return undefined;
  }
}

/** Only while the node names the task: otherwise a poll would bring back what the user has just deleted. */
export function writeForTask(
  { node, open }: Pick<Place, 'node' | 'open'>,
  taskId: string,
  changes: (data: NodeData) => NodeData,
) {
  return open.patchNodeData(node.id, (data) => (data.cloud_task_id === taskId ? changes(data) : {}));
}

interface Outcome {
  /** As an `Ending` has it; nothing while the task goes on */
  ending?: string;
  asksAgain?: boolean;
}

async function applyReport(place: Place, taskId: string, report: TaskReport): Promise<Outcome> {
  const { node, open, services } = place;
  if (open.getNode(node.id)?.data.cloud_task_id !== taskId) return { ending: '视频任务已被删除' };
  if ('unknown' in report) {
    // The id stays: the task may be another account's, and is asked for again when the project is next opened.
    await writeForTask(place, taskId, () => ({ status: 'idle', error: '' }));
    return { ending: report.unknown };
  }

  const { task } = report;
  const record = await syncVideoRecordForNode(place, task);
  const status = mapVideoNodeStatus(task);
  const error = status === 'error' ? task.error_message || task.error || '视频生成失败' : '';
  await writeForTask(place, taskId, (data) => ({
    status,
    error,
    progress: Number(task.progress) || 0,
    video_url: firstWebAddress(record?.storage_url, record?.remote_url, task.result?.video_url, data.video_url),
    cover_url: firstWebAddress(record?.cover_url, task.result?.cover_url, data.cover_url),
    result_path: record?.local_path || data.result_path || '',
  }));
  if (status === 'running') return { asksAgain: true };
  if (status === 'error') return { ending: error };
  services.refreshBalances();
  // Only the library saves the video, and the cloud keeps it for a day: it is reported until the library has heard.
  return { ending: '', asksAgain: record === undefined };
}

/** The end of the task that the node names, while that task is followed */
export function findFollowedTask(node: CanvasNode): Ending | undefined {
  const following = followed.get(node);
  return following?.taskId === node.data.cloud_task_id ? following?.ending : undefined;
}

/** Until the task ends it holds its project like a run. */
export function followVideoTask(place: Place, taskId: string): Ending {
  const { node, open, services } = place;
  const release = open.hold(node.id);
  const ending: Ending = new Promise((end) => {
    services.video.poller.register(taskId, async (report) => {
      const { ending, asksAgain = false } = await applyReport(place, taskId, report);
      if (!asksAgain) release();
      if (ending !== undefined) {
        if (followed.get(node)?.taskId === taskId) followed.delete(node);
        end(ending);
      }
      return asksAgain;
    });
  });
  followed.set(node, { taskId, ending });
  return ending;
}

/** Whether the node's task had not ended when an earlier page did, as far as the node knows */
export function hasOpenVideo({ cloud_task_id, status, error }: NodeData): boolean {
  const hasEnded = status === 'done' || (status === 'error' && error !== TIMED_OUT);
  return status === 'running' || Boolean(cloud_task_id && !hasEnded);
}
