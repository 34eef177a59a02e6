// The names of saved videos. Their parts come from the cloud, so none of them may say where the file lies.
import { nodeFileName } from '#common/canvasFileNames';
import type { VideoGeneration } from '#common/records/videoGeneration';

const FORBIDDEN = /[\\/:*?"<>|\p{Cc}]+/gu;
/** In UTF-8 that leaves a task's id and the endings their room in a name of 255 bytes. */
const LONGEST_TITLE = /^.{0,40}/su;

const EXTENSIONS_BY_TYPE: [part: string, extension: string][] = [
  ['webm', '.webm'],
  ['quicktime', '.mov'],
  ['x-matroska', '.mkv'],
  ['mpeg', '.mpeg'],
];

function safeFilename(name: string): string {
  return name.replace(FORBIDDEN, '_').trim();
}

/** Without the extension */
export function baseNameOf(record: VideoGeneration): string {
  const taskId = record.cloud_task_id || record.id;
  const title = LONGEST_TITLE.exec(record.model_name || record.sku_title || 'ai-video')?.[0];
  const isOfNode = record.canvas_project_id && record.canvas_node_id;
  const name = isOfNode ? nodeFileName(record.canvas_node_id, taskId) : `${title}-${taskId}`;
  return safeFilename(name).replace(/\s+/g, ' ');
}

export function extensionOf(address: string, mimeType: string): string {
  const path = URL.canParse(address) ? new URL(address).pathname.toLowerCase() : '';
  const byType = EXTENSIONS_BY_TYPE.find(([part]) => mimeType.toLowerCase().includes(part));
  return /\.(mp4|mov|webm|mkv|mpeg|mpg)$/.exec(path)?.[0] ?? byType?.[1] ?? '.mp4';
}

/** What the save dialog proposes */
export function proposedName(defaultName: string): string {
  const name = safeFilename(defaultName) || `ai-video-${Date.now()}`;
  return /\.[a-z0-9]{2,8}$/i.test(name) ? name : `${name}.mp4`;
}
