// The kinds of nodes of a canvas: what each is called, takes, gives, and holds when it is new.

import { entryOf } from './loose';
import type { NodeData } from './records/canvas';

export type DataType = 'text' | 'image' | 'video';

/**
 * A handle id has a meaning only together with its node type: `input` carries text on `aiText` but
 * an image on `imageResult`. Within one list of inputs or outputs the ids must differ, because
 * `getHandleType` stops at the first match.
 */
export interface HandleDef {
  handle: string;
  dataType: DataType;
  /**
   * Absent counts as optional; of the helpers below only `needs` sets it. `text2img` thus requires
   * its text and can do without an image.
   */
  required?: boolean;
}

export interface NodeTypeDef {
  type: string;
  label: string;
  color: string;
  inputs: readonly HandleDef[];
  outputs: readonly HandleDef[];
  /** One output for each row, shot or frame, named "output-<its id>"; the declared one only tells their data type. */
  dynamicOutputs?: boolean;
}

/**
 * The hyphen belongs to the prefix, so a plain `output` does not pass for a dynamic handle.
 * `givesMany` spells the same prefix out in its `output-0`; change both together.
 */
export const DYNAMIC_OUTPUT_PREFIX = 'output-';

export const QUICK_PRODUCT_DEFAULT_INSTRUCTION =
  '根据参考图，产品是XXXXXX，生成一套产品的多张电商主图，展现产品的不同角度和不同场景的实景。多张电商详情图，分别使用图文的形式突出产品的材质质感、卖点和使用场景等。';

/**
 * An optional input. Without a second argument the id follows from the data type: `takes('text')`
 * gives `text-input`. A node with several inputs of one type has to name the others itself, as
 * `aiVideo` does for its first and last frame.
 */
const takes = (dataType: DataType, handle = `${dataType}-input`): HandleDef => ({ handle, dataType });
/**
 * An undefined `handle` is passed on, and the default of `takes` still applies to it:
 * `needs('image')` gives `image-input`, `needs('text', 'input')` gives `input`.
 */
const needs = (dataType: DataType, handle?: string): HandleDef => ({ ...takes(dataType, handle), required: true });
const gives = (dataType: DataType) => ({ outputs: [{ handle: 'output', dataType }] });
/**
 * `getHandleType` reads the data type of every dynamic output from this one entry, so the list
 * must not be empty.
 */
const givesMany = (dataType: DataType) => ({ outputs: [{ handle: 'output-0', dataType }], dynamicOutputs: true });

/**
 * The order of the keys is the order of the menus. `satisfies` checks each entry yet keeps the
 * exact keys, from which `NodeType` is derived; a plain type annotation would widen them to
 * `string`.
 */
const TYPES = {
  textInput: { label: '文本输入', color: '#6366f1', inputs: [], ...gives('text') },
  aiText: { label: 'AI 文本', color: '#8b5cf6', inputs: [needs('text', 'input')], ...gives('text') },
  quickOrchestrator: { label: '快捷编排', color: '#7c3aed', inputs: [takes('text'), takes('image')], ...gives('text') },
  text2img: { label: '文生图', color: '#f59e0b', inputs: [needs('text'), takes('image')], ...gives('image') },
  img2img: { label: '图生图', color: '#ef4444', inputs: [needs('image'), takes('text')], ...gives('image') },
  refImage: { label: '参考图', color: '#10b981', inputs: [], ...gives('image') },
  imageResult: { label: '图片结果', color: '#06b6d4', inputs: [needs('image', 'input')], outputs: [] },
  promptSlice: { label: '提示词切片', color: '#ec4899', inputs: [], ...givesMany('text') },
  reverse: { label: '图片反推', color: '#14b8a6', inputs: [needs('image')], ...gives('text') },
  imageRecognition: { label: '识图', color: '#0ea5e9', inputs: [needs('image')], ...gives('text') },
  matting: { label: 'AI 抠图', color: '#a855f7', inputs: [needs('image')], ...gives('image') },
  aiVideo: {
    label: 'AI 视频',
    color: '#d946ef',
    inputs: [takes('text'), takes('image'), takes('image', 'first-frame-input'), takes('image', 'last-frame-input')],
    ...gives('video'),
  },
  videoResult: { label: '视频结果', color: '#c026d3', inputs: [needs('video', 'input')], outputs: [] },
  videoInput: { label: '视频输入', color: '#0ea5e9', inputs: [], ...gives('video') },
  videoFrames: { label: '关键帧抽取', color: '#0891b2', inputs: [needs('video')], ...givesMany('image') },
  videoReverse: { label: '视频反推', color: '#0d9488', inputs: [needs('video')], ...gives('text') },
  storyboard: { label: '智能分镜', color: '#7c3aed', inputs: [takes('text')], ...givesMany('text') },
  createCharacter: { label: '创建角色', color: '#db2777', inputs: [takes('text')], ...gives('image') },
  characterRef: { label: '角色引用', color: '#e11d48', inputs: [], ...gives('image') },
} satisfies Record<string, Omit<NodeTypeDef, 'type'>>;

/**
 * A new key in `TYPES` widens this union, and the compiler then demands an entry in `DEFAULT_DATA`
 * too.
 */
export type NodeType = keyof typeof TYPES;

/** What some types have: `entryOf` looks a node's type up in it. */
export type ByNodeType<Entry> = Partial<Record<NodeType, Entry>>;

/** In the order of the menus */
export const NODE_TYPE_DEFS: readonly NodeTypeDef[] = Object.entries(TYPES).map(([type, def]) => ({ type, ...def }));

export function getNodeTypeDef(type: string): NodeTypeDef | undefined {
  // Hands out the shared definition itself, not a copy, so callers must not change it.
  return NODE_TYPE_DEFS.find((def) => def.type === type);
}

/**
 * A type that is not defined here is shown under its own raw name instead of failing.
 */
export function getNodeLabel(type: string): string {
  return getNodeTypeDef(type)?.label ?? type;
}

/**
 * Undefined when the type or the handle is unknown. `direction` picks the list to search:
 * `first-frame-input` of `aiVideo` is an image as an input, and undefined as an output.
 */
export function getHandleType(nodeType: string, handleId: string, direction: 'input' | 'output'): DataType | undefined {
  const def = getNodeTypeDef(nodeType);
  if (!def) return undefined;
  if (direction === 'input') return def.inputs.find(({ handle }) => handle === handleId)?.dataType;
  // Rows, shots and frames come and go, so any id with the prefix is accepted without a check that
  // its row exists: `output-7` of a `storyboard` is text, of `videoFrames` an image.
  if (def.dynamicOutputs && handleId.startsWith(DYNAMIC_OUTPUT_PREFIX)) return def.outputs[0]?.dataType;
  return def.outputs.find(({ handle }) => handle === handleId)?.dataType;
}

const IDLE = { status: 'idle', error: '' } as const;
/**
 * Several types share this object and `PICTURE`. That works because `getDefaultNodeData` copies
 * them before a node gets its data.
 */
const VISION = { vision_provider_id: '', vision_model_id: '', result: '', ...IDLE };
const PICTURE = {
  model_provider_id: '',
  model_id: '',
  size: '1:1',
  tier_id: '2k',
  quality: 'auto',
  status: 'idle',
  generation_id: '',
  result_path: '',
} as const;

/**
 * Which keys stand here matters beyond new nodes: `getIdleResults` returns the non-setting ones
 * among them, so a result key missing here is missing there as well. Values must survive JSON,
 * since they are copied through it.
 */
const DEFAULT_DATA: Record<NodeType, NodeData> = {
  textInput: { text: '' },
  aiText: { text: '', result: '', status: 'idle' },
  quickOrchestrator: {
    mode: 'product_workflow',
    instruction: QUICK_PRODUCT_DEFAULT_INSTRUCTION,
    count: 4,
    main_count: 4,
    detail_count: 3,
    size: '1:1',
    main_size: '1:1',
    detail_size: '4:5',
    tier_id: '2k',
    quality: 'auto',
    require_reference: false,
    detail_consistency_enabled: false,
    outputContent: '',
    plan_json: null,
    created_node_ids: [],
    created_edge_ids: [],
    ...IDLE,
  },
  text2img: PICTURE,
  img2img: PICTURE,
  refImage: { image_path: '', image_data: '' },
  imageResult: { generation_id: '', result_path: '', result_url: '' },
  promptSlice: { rows: [] },
  reverse: { style_preset: 'general', output_lang: 'cn', custom_prompt: '', ...VISION },
  imageRecognition: VISION,
  matting: { matting_source: 'cloud', matting_provider_id: '', result_path: '', matting_task_id: '', ...IDLE },
  aiVideo: {
    model_id: '',
    mode: '',
    duration_seconds: 0,
    resolution: '',
    aspect_ratio: '',
    prompt: '',
    sku_key: '',
    progress: 0,
    cloud_task_id: '',
    video_url: '',
    cover_url: '',
    result_path: '',
    ...IDLE,
  },
  videoResult: {},
  videoInput: { video_path: '' },
  videoFrames: { mode: 'uniform', count: 4, intervalSec: 2, frames: [], ...IDLE },
  videoReverse: { mode: 'prompt', output_lang: 'cn', frameLimit: 8, ...VISION },
  storyboard: { mode: 'novel', text: '', shots: [], ...IDLE },
  createCharacter: { name: '', description: '', result_path: '', character_id: '', ...IDLE },
  characterRef: { character_id: '', character_name: '', image_path: '' },
};

/** A fresh object each time, its lists too */
export function getDefaultNodeData(type: string): NodeData {
  // The round trip through JSON copies nested lists such as `rows` and `frames`, which a spread
  // would share between nodes. An unknown type gets an empty object.
  return JSON.parse(JSON.stringify(entryOf(DEFAULT_DATA, type) ?? {}));
}

/** A copy without these keys */
export function withoutKeys(data: NodeData, keys: readonly string[]): NodeData {
  // Only the top level is copied; lists and objects inside are still those of `data`.
  return Object.fromEntries(Object.entries(data).filter(([key]) => !keys.includes(key)));
}

/** Whether the user sets a key. All others come from a run or a file, and stay where they were made. */
const IS_SETTING: Record<keyof NodeData, boolean> = {
  status: false,
  error: false,
  mode: true,

  text: true,
  label: true,
  prompt: true,
  result: false,
  system_prompt: true,
  rows: true,
  shots: false,

  size: true,
  tier_id: true,
  quality: true,
  model_provider_id: true,
  model_id: true,
  generation_id: false,
  order_id: false,
  revised_prompt: false,
  ref_image_count: false,
  result_path: false,
  result_url: false,
  image_path: false,
  image_data: false,
  matting_source: true,
  matting_provider_id: true,
  matting_task_id: false,

  vision_provider_id: true,
  vision_model_id: true,
  style_preset: true,
  output_lang: true,
  custom_prompt: true,

  instruction: true,
  count: true,
  main_count: true,
  detail_count: true,
  main_size: true,
  detail_size: true,
  require_reference: true,
  detail_consistency_enabled: true,
  outputContent: false,
  plan_json: false,
  created_node_ids: false,
  created_edge_ids: false,
  style_anchor: true,
  quick_group_type: true,

  duration_seconds: true,
  resolution: true,
  aspect_ratio: true,
  sku_key: true,
  progress: false,
  cloud_task_id: false,
  video_url: false,
  cover_url: false,
  video_path: false,
  intervalSec: true,
  frameLimit: true,
  frames: false,

  name: true,
  description: true,
  character_id: false,
  character_name: false,
};

/**
 * The comparison is strict, so a key for which no flag is found is neither a setting nor a result
 * and drops out of both selections. A new data key therefore needs its flag in `IS_SETTING`.
 */
function pick(data: object, isSetting: boolean): NodeData {
  return Object.fromEntries(Object.entries(data).filter(([key]) => entryOf(IS_SETTING, key) === isSetting));
}

/**
 * From `size: '1:1'`, `status: 'idle'` and a `result_path` only `size` remains.
 */
export const settingsOf = (data: object) => pick(data, true);

/** How a node looks that has not run, as far as its type keeps results. */
export const getIdleResults = (type: string) => pick(getDefaultNodeData(type), false);
