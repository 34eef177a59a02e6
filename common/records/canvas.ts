/** Which model of which service a project uses for texts, for pictures, and for looking at pictures */
export interface CanvasModels {
  text_provider_id: string;
  text_model_id: string;
  image_provider_id: string;
  image_model_id: string;
  vision_provider_id: string;
  vision_model_id: string;
}

export interface CanvasProject extends CanvasModels {
  id: string;
  title: string;
  /** How many nodes run at once */
  concurrency: number;
  /** The global prompt, which stands before every picture's own */
  system_prompt: string;
  layout_direction: 'LR' | 'TB';
  created_at: string;
  /** Moves with the project, its nodes' data and its edges, but not with positions or files. */
  updated_at: string;
}

export type CanvasProjectInput = Partial<Omit<CanvasProject, 'id' | 'created_at' | 'updated_at'>>;

export type NodeStatus = 'idle' | 'running' | 'done' | 'error' | 'blocked' | 'skipped';

/** What nodes hold. A key means the same in every type that has it; `getDefaultNodeData` tells who has which. */
export interface NodeData {
  status?: NodeStatus;
  /** Why the node failed, was blocked or was skipped */
  error?: string;
  mode?: string;

  // Words
  text?: string;
  label?: string;
  prompt?: string;
  /** What a model answered */
  result?: string;
  /** Absent: the default one is sent. Empty: none is. */
  system_prompt?: string;
  rows?: { id: string; text: string }[];
  shots?: { id: string; scene_index: number; prompt: string; shot_size: string; camera: string; mood: string }[];

  // Pictures. Paths are relative to the data directory.
  size?: string;
  tier_id?: string;
  quality?: string;
  model_provider_id?: string;
  model_id?: string;
  /** The `genId` of the picture that the node shows */
  generation_id?: string;
  /**
   * What the node has ordered last, whatever became of it: the `genId` of a picture, or the `taskId` of a cut-out. The
   * node chooses it, and has it in the store before the order goes out.
   */
  order_id?: string;
  revised_prompt?: string;
  ref_image_count?: number;
  result_path?: string;
  result_url?: string;
  image_path?: string;
  /** The picture as a data URL, only when it could not be stored as a file */
  image_data?: string;
  matting_source?: 'cloud' | 'custom';
  matting_provider_id?: string;
  matting_task_id?: string;

  // Looking at pictures
  vision_provider_id?: string;
  vision_model_id?: string;
  style_preset?: string;
  output_lang?: string;
  custom_prompt?: string;

  // Plans
  instruction?: string;
  count?: number;
  main_count?: number;
  detail_count?: number;
  main_size?: string;
  detail_size?: string;
  require_reference?: boolean;
  detail_consistency_enabled?: boolean;
  outputContent?: string;
  plan_json?: object | null;
  created_node_ids?: string[];
  created_edge_ids?: string[];
  style_anchor?: string;
  quick_group_type?: string;

  // Videos
  duration_seconds?: number;
  resolution?: string;
  aspect_ratio?: string;
  sku_key?: string;
  progress?: number;
  cloud_task_id?: string;
  video_url?: string;
  cover_url?: string;
  video_path?: string;
  intervalSec?: number;
  frameLimit?: number;
  frames?: { id: string; time: number; path: string }[];

  // Characters
  name?: string;
  description?: string;
  character_id?: string;
  character_name?: string;
}

export interface NodePosition {
  id: string;
  position_x: number;
  position_y: number;
}

export interface CanvasNode extends NodePosition {
  project_id: string;
  /** Any text: a file from elsewhere may bring types that are unknown here. */
  type: string;
  /** For placing others beside it while its card has not been measured */
  width: number;
  height: number;
  data: NodeData;
  created_at: string;
}

export type CanvasNodeUpdate = Partial<Pick<CanvasNode, 'position_x' | 'position_y' | 'width' | 'height' | 'data'>>;
export type CanvasNodeInput = Pick<CanvasNode, 'type' | 'position_x' | 'position_y'> & CanvasNodeUpdate;

export interface CanvasEdgeInput {
  source_node_id: string;
  source_handle: string;
  target_node_id: string;
  target_handle: string;
}

export interface CanvasEdge extends CanvasEdgeInput {
  id: string;
  project_id: string;
  created_at: string;
}

export interface CanvasCharacter {
  id: string;
  project_id: string;
  name: string;
  description: string;
  /** Relative to the data directory, or empty */
  ref_image_path: string;
  created_at: string;
}

export type CanvasCharacterInput = Partial<Pick<CanvasCharacter, 'name' | 'description' | 'ref_image_path'>>;

export interface ClonedCharacter {
  old_id: string;
  new_id: string;
  ref_image_path: string;
}

export interface CanvasImportResult {
  newProjectIds: string[];
  newProjectTitles: string[];
  /** Services and models that the file names and this installation does not have */
  unmatched: { project: string; field: `${'text' | 'image'}_${'provider' | 'model'}`; name: string }[];
}
