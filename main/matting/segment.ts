// One run: a picture goes to a service, and its subject comes back as a transparent PNG. Runs share nothing, so any
// number may go on side by side.
import { randomUUID } from 'node:crypto';
import type {
  MattingCallResult,
  MattingProgressEvent,
  MattingSegmentInput,
  MattingSegmentResult,
  MattingTask,
} from '#common/records/matting';
import { awaitOrderAgain, getNode } from '#main/canvas/nodes';
import { getAllowCustomMattingProvider, requireCustomMattingProvider } from '#main/cloud/cloudAccount';
import { replaceFile } from '#main/core/files';
import { writeBehindGate } from '#main/core/gate';
import { describeFetchError } from '#main/core/http';
import { leaveToNextStart, TaskEnded } from '#main/core/lastingTasks';
import { pushToAllWindows } from '#main/core/windows';
import { addToMatting } from '#main/gallery/archive';
import { segmentLocalFile } from './ownAccountClient';
import { resolveCredentials } from './providers';
import { awaitCloudResult, segmentLocalFileViaCloud } from './relayClient';
import { checkIds, downloadResult, resolveResultPath } from './resultFile';
import { sizeOfFile } from './sourceFile';
import { getTask, listOpenTasks, recordCloudTask, recordEnd, recordStart } from './tasks';

interface Run extends MattingSegmentInput {
  taskId: string;
}

type Outcome = Omit<MattingSegmentResult, 'taskId'>;

/** By `taskId` */
const underWay = new Map<string, Promise<unknown>>();

/** Answers when the run has ended, also when it has failed; it rejects what cannot even start. */
export function segment(input: MattingSegmentInput): Promise<MattingSegmentResult> {
  const run: Run = { ...input, taskId: input.taskId || randomUUID() };
  return whileUnderWay(run, cutOut(run));
}

/** Brings the cut-outs that this account has paid for and has not got. */
export function resumeCutOuts(accountId: number): void {
  for (const task of listOpenTasks(accountId)) {
    if (underWay.has(task.id)) continue;
    const { canvas_project_id: canvasProjectId, canvas_node_id: canvasNodeId, source_image_path: localPath } = task;
    const run: Run = { taskId: task.id, source: 'cloud', localPath, canvasProjectId, canvasNodeId };
    void whileUnderWay(run, finish(run, awaitCloudResult(task.open_task_id).catch(leaveToNextStart)));
    awaitOrderAgain(canvasNodeId, task.id);
  }
}

function whileUnderWay<T>({ taskId }: Run, work: Promise<T>): Promise<T> {
  const ended = work.finally(() => underWay.delete(taskId));
  underWay.set(taskId, ended);
  return ended;
}

/** Waits for the end of the run, whichever page has begun it. Null when none was begun under this id. */
export async function awaitTask(id: string): Promise<MattingTask | null> {
  await underWay.get(id)?.catch(() => {}); // whoever has begun it hears of that
  return getTask(id);
}

async function cutOut(run: Run): Promise<MattingSegmentResult> {
  await checkInput(run);
  await writeBehindGate(() => recordStart(run.taskId, run));
  broadcastProgress(run, 'uploading');
  return finish(run, callService(run));
}

function finish(run: Run, asked: Promise<MattingCallResult>): Promise<MattingSegmentResult> {
  return asked.then(
    (answer) => bringHome(run, answer),
    (error: Error) =>
      writeBehindGate(() => end(run, { status: 'failed', error: error.message }, !(error instanceof TaskEnded))),
  );
}

async function checkInput(input: MattingSegmentInput) {
  const { localPath, source, providerId } = input;
  // Without the right the run fails for that reason, and its file is not looked at.
  const isForbidden = source === 'custom' && !getAllowCustomMattingProvider();
  if (!localPath || (!isForbidden && (await sizeOfFile(localPath)) === undefined)) throw new Error('localPath 不存在');
  if (source === 'custom' && !providerId) throw new Error('custom 模式必须传 providerId');
  checkIds(input);
}

async function callService({ taskId, source, localPath, providerId = '' }: Run): Promise<MattingCallResult> {
  if (source !== 'custom') {
    return segmentLocalFileViaCloud(localPath, (...cloudTask) =>
      writeBehindGate(() => recordCloudTask(taskId, ...cloudTask)),
    );
  }
  requireCustomMattingProvider();
  const credentials = resolveCredentials(providerId);
  if (!credentials) throw new Error(`Provider 不存在：${providerId}`);
  return segmentLocalFile(localPath, credentials);
}

async function bringHome(run: Run, answer: MattingCallResult): Promise<MattingSegmentResult> {
  const trace = { resultUrl: answer.image_url, requestId: answer.request_id, elapsedMs: answer.elapsed_ms };
  const fail = (error: unknown) =>
    end(run, { status: 'failed', error: `下载结果图失败：${describeFetchError(error)}`, ...trace }, true);

  // File, row and gallery item are one step behind the gate, so that a move of the data directory takes all or none.
  function keep(pieces: Uint8Array[]) {
    const isCardGone = run.canvasNodeId && !getNode(run.canvasNodeId); // it would have taken its file along
    if (isCardGone) return end(run, { status: 'failed', error: '画布节点已删除', ...trace });
    const resultPath = resolveResultPath(run.taskId, run);
    return replaceFile(resultPath, pieces).then(() => {
      if (run.addToGallery !== false && !run.canvasNodeId) fileInGallery(resultPath);
      return end(run, { status: 'completed', resultPath, ...trace });
    }, fail);
  }

  broadcastProgress(run, 'downloading');
  return downloadResult(answer.image_url).then(
    (pieces) => writeBehindGate(() => keep(pieces)),
    (error) => writeBehindGate(() => fail(error)),
  );
}

function fileInGallery(resultPath: string) {
  try {
    addToMatting(resultPath);
  } catch (error) {
    console.error('[Matting] filing in the gallery failed:', error); // the result is paid for, and it is there
  }
}

/** With `staysOpen` a later start may still bring what the cloud was making. */
function end(run: Run, outcome: Outcome, staysOpen = false): MattingSegmentResult {
  const result = { taskId: run.taskId, ...outcome };
  recordEnd(result, staysOpen);
  broadcastProgress(run, 'done', result.error);
  return result;
}

function broadcastProgress({ taskId, clientId }: Run, phase: MattingProgressEvent['phase'], message?: string) {
  pushToAllWindows('matting:progress', { taskId, phase, ...(clientId && { clientId }), ...(message && { message }) });
}
