/*
 * Cuts the subject out of the node's first upstream picture through a segmentation service, and
 * stores the result as a path relative to the data folder. A fresh run checks its input, marks the
 * order, makes sure that the picture is a file and then waits for the service. A resumed order
 * skips all that and waits for the task by its stored id. Both end in `receive`, so the node looks
 * the same either way.
 */
import { messageOf } from '#common/errors';
import { type Executor, endWithoutResult, isStillWanted, type Job, markOrdering } from '../executor';

/** The service reads files, so a picture that came inline becomes one, in place of the node's earlier result. */
async function toStoredPath({ node, open, services }: Job, image: string): Promise<string> {
  if (!image.startsWith('data:')) return image;
  const { image_path } = await services.saveNodeImage(open.project.id, node.id, image);
  if (!image_path) throw new Error('上游 data URI 落盘失败');
  await open.patchNodeData(node.id, { result_path: '' });
  return image_path;
}

/**
 * A path outside the data folder is returned unchanged. Inside it, `/data/canvas/p/a.png` with the
 * folder `/data` becomes `canvas/p/a.png`.
 */
function toRelativePath(path: string, dataDir: string): string {
  if (!path.startsWith(dataDir)) return path;
  return path.slice(dataDir.length).replaceAll('\\', '/').replace(/^\//, '');
}

export const executeMatting: Executor = async (job) => {
  const { node, upstream, open, services } = job;
  const [image] = upstream.images;
  if (!image) throw new Error('抠图节点需要上游图像：请连接参考图、生图节点或图片结果节点');
  const source = node.data.matting_source === 'custom' ? 'custom' : 'cloud';
  const providerId = node.data.matting_provider_id;
  if (source === 'custom' && !providerId) throw new Error('自定义模式需要在节点上选择阿里抠图接口');
  // Comes after the checks, so that a node with missing input or provider is never marked as
  // having an order.
  const taskId = await markOrdering(job);

  const dataDir = await services.getDataDir();
  const localPath = `${dataDir}/${await toStoredPath(job, image)}`;
  // Storing an inline picture takes time, and the node may be unwanted by now; this is the last
  // point before the service is called.
  if (!isStillWanted(job)) return;
  const result = await services
    .segment({
      localPath,
      source,
      ...(source === 'custom' ? { providerId } : {}),
      addToGallery: false,
      canvasProjectId: open.project.id,
      canvasNodeId: node.id,
      taskId,
    })
    .catch((error) => {
      throw new Error(`抠图调用失败：${messageOf(error)}`);
    });
  // A result without a path counts as a failure whatever its status says, since there would be
  // nothing to show.
  if (result.status === 'failed' || !result.resultPath) throw new Error(result.error || '抠图失败');
  await receive(job, result.taskId, result.resultPath);
  if (source === 'cloud') services.refreshBalances();
};

async function receive({ node, open, services }: Job, matting_task_id: string, path: string) {
  const result_path = toRelativePath(path, await services.getDataDir());
  await open.patchNodeData(node.id, { status: 'done', result_path, matting_task_id });
}

/** Brings a node the cut-out that it ordered from an earlier page. */
export const resumeCutOut: Executor = async (job) => {
  const task = await job.services.awaitCutOut(job.node.data.order_id ?? '');
  if (task?.status === 'completed') await receive(job, task.id, task.result_path);
  else await endWithoutResult(job, task?.error);
};
