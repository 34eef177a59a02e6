import type { LlmCallOptions, ModelMessage } from '#common/chat';
import type { CanvasCharacterInput, CanvasNode, CanvasProject } from '#common/records/canvas';
import type { GenerateImagesOptions, ImageGeneration } from '#common/records/imageGeneration';
import type { MattingSegmentInput, MattingSegmentResult, MattingTask } from '#common/records/matting';
import { currentLogin } from '#shell/cloud/token';
import type { ChosenModel } from '#shell/models/chosenModel';
import type { ModelCapability } from '#shell/models/modelCapabilities';
import type { StoredFiles } from '../project/canvasImages';
import type { OpenProject } from '../project/openProject';
import type { Upstream } from './upstream';
import type { VideoServices } from './video/videoServices';

/** Everything outside the project that executors use. Tests fill it with fakes. */
export interface EngineServices extends StoredFiles {
  callModel(model: ChosenModel, messages: ModelMessage[], options?: LlmCallOptions): Promise<string>;
  generateImages(order: GenerateImagesOptions): Promise<ImageGeneration[]>;
  /** Settles with the picture's end, whichever page has ordered it. Null when none was ordered under this id. */
  awaitGeneration(id: string): Promise<ImageGeneration | null>;
  segment(order: MattingSegmentInput): Promise<MattingSegmentResult>;
  /** The same for a cut-out */
  awaitCutOut(id: string): Promise<MattingTask | null>;
  /** Takes the place of every earlier file of the node. */
  saveNodeImage(projectId: string, nodeId: string, dataUrl: string): Promise<{ image_path: string }>;
  createCharacter(projectId: string, character: CanvasCharacterInput): Promise<{ id: string }>;
  video: VideoServices;
  compressImage(dataUrl: string): Promise<string>;
  /** Fails for what a browser cannot decode. */
  reduceReference(dataUrl: string): Promise<string>;
  /** After a model has answered; for the cloud's this refreshes the balances too. */
  recordUsage(capability: ModelCapability, model: ChosenModel): void;
  refreshBalances(): void;
  clock: { now(): number; wait(ms: number): Promise<void> };
}

export interface Job {
  /** Live: its `data` is always the newest. */
  node: CanvasNode;
  /** What had arrived when the node started */
  upstream: Upstream;
  /** The node's own project, whichever one is on screen */
  open: OpenProject;
  services: EngineServices;
  /** The login in which it started */
  login: number;
}

/**
 * The work of one type of node. It writes "running", then "done" with its results, and only keys that are its own.
 * It fails by throwing the sentence that the card will show.
 */
export type Executor = (job: Job) => Promise<void>;

/** After the checks that need no service: a node that fails those never shows that it works. */
export function markRunning({ node, open }: Job): Promise<void> {
  return open.patchNodeData(node.id, { status: 'running', error: '' });
}

/** The same for what is made behind the pages. Answers the id under which the next page finds it if this one goes. */
export async function markOrdering({ node, open }: Job): Promise<string> {
  const order_id = crypto.randomUUID();
  await open.patchNodeData(node.id, { status: 'running', error: '', order_id });
  return order_id;
}

/** For an order of an earlier page that has brought nothing. Where there is no reason for it, the node can be run again. */
export async function endWithoutResult({ node, open }: Job, reason?: string): Promise<void> {
  if (reason) throw new Error(reason);
  await open.patchNodeData(node.id, { status: 'idle', error: '' });
}

/**
 * Asked between long preparations and the call that costs. Nobody would see the result of a node that was deleted
 * meanwhile, and the next account must not pay for this one's.
 */
export function isStillWanted({ node, open, login }: Job): boolean {
  if (login !== currentLogin()) throw new Error('已取消');
  return Boolean(open.getNode(node.id));
}

export function requireModel(project: CanvasProject, kind: 'text' | 'image'): ChosenModel {
  const providerId = project[`${kind}_provider_id`];
  const modelId = project[`${kind}_model_id`];
  if (providerId && modelId) return { providerId, modelId };
  throw new Error(kind === 'text' ? '请先在画布设置中配置文本模型' : '请先在画布设置中配置生图模型');
}
