import { onScopeDispose } from 'vue';
import type { NodeData } from '#common/records/canvas';
import type { VideoGeneration } from '#common/records/videoGeneration';
import { tellFailure } from '#shell/tellFailure';
import { WITHOUT_VIDEO, writeForTask } from '../../engine/video/following';
import type { OpenProject } from '../../project/openProject';

/** Keeps a node in step with its video in the library: the file arrives after the task's end, and may be deleted there. */
export function followVideoRecord(open: OpenProject, nodeId: string): void {
  const node = open.getNode(nodeId);
  if (!node) return;

  const write = (taskId: string, changes: NodeData) =>
    writeForTask({ node, open }, taskId, () => changes).catch(tellFailure('保存失败'));

  function takeFile(record: VideoGeneration | null | undefined) {
    if (record?.cloud_task_id && record.local_path)
      void write(record.cloud_task_id, { result_path: record.local_path });
  }

  onScopeDispose(api.videoGen.onUpdated(takeFile));
  onScopeDispose(api.videoGen.onDeleted(({ id }) => void write(id, WITHOUT_VIDEO)));

  // The file may have come while no card listened.
  const { status, result_path, cloud_task_id } = node.data;
  if (status !== 'done' || result_path || !cloud_task_id) return;
  api.videoGen.invoke('get', cloud_task_id).then(takeFile, () => {}); // the cloud's copy plays meanwhile
}
