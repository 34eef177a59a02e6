/**
 * Works out what a model can be used for and sorts lists of models by it. A cloud type, where
 * there is one, is looked up in a fixed table; otherwise keywords in the name decide, with the
 * specialised kinds tested before vision and plain chat as the default. `hasCap` answers for one
 * model, and `groupAndSort` asks it for those models that have no usage hint.
 */
export type ModelCapability = 'chat' | 'vision' | 'image' | 'embedding' | 'rerank' | 'tts' | 'asr';

/** Tested in this order: names of rerank models often carry the prefix of an embedding family. */
const SUBTYPE_KEYWORDS: [ModelCapability, string[]][] = [
  ['rerank', ['rerank', 'reranker']],
  ['embedding', ['embedding', 'embed-', 'bge-', 'gte-', 'e5-', 'm3e-', 'jina-embed', 'voyage-']],
  ['tts', ['tts-', '-tts', 'audio-speech', 'speech-synthesis', 'cosyvoice', 'eleven-', 'seed-tts']],
  ['asr', ['whisper', 'speech-recognition', 'speech-to-text', 'sense-voice', 'paraformer']],
  [
    'image',
    [
      'dall-e',
      'gpt-image',
      'imagen',
      'flux',
      'stable-diffusion',
      'sd3',
      'sd-3',
      'sdxl',
      'midjourney',
      'mj-',
      'ideogram',
      'recraft',
      'playground-v',
      'kandinsky',
      'pixart',
      'omnigen',
      'cogview',
      'wanx',
      'wan2',
      'kolors',
      'jimeng',
      'seedream',
      'kling',
      'hunyuan-image',
      'hunyuan-dit',
    ],
  ],
];

const VISION_KEYWORDS = [
  '-vl',
  'vl-',
  'vl2',
  'vl3',
  '-vision',
  'multimodal',
  'omni',
  '4o',
  'gpt-4o',
  'gpt-4-turbo',
  'gpt-4-vision',
  'claude-3',
  'claude-4',
  'sonnet',
  'opus',
  'gemini',
  'qwen-vl',
  'qwen2-vl',
  'qwen2.5-vl',
  'qwen3-vl',
  'glm-4v',
  'glm-4-v',
  'glm-4.5v',
  'doubao-vision',
  'doubao-1-5-vision',
  'doubao-1.5-vision',
  'yi-vl',
  'step-1v',
  'step-2v',
  'hunyuan-vision',
  'internvl',
  'cogvlm',
  'minicpm-v',
  'llava',
  'pixtral',
  'molmo',
  'idefics',
];

/**
 * Keys are lower case because the type is lowered before the lookup. A type that is missing here,
 * such as `video`, gives a model no capability.
 */
const CAPS_OF_CLOUD_TYPE = new Map<string, ModelCapability[]>([
  ['chat', ['chat', 'vision']],
  ['image', ['image']],
  ['embedding', ['embedding']],
  ['tts', ['tts']],
  ['asr', ['asr']],
  ['rerank', ['rerank']],
  ['vision', ['vision']],
]);

function detectCapsByName(model: string): ModelCapability[] {
  const name = model.toLowerCase();
  if (!name) return [];
  // The first matching row wins: `bge-reranker-v2` contains both `rerank` and `bge-`, and comes
  // out as `rerank` because that row stands first.
  const subtype = SUBTYPE_KEYWORDS.find(([, keywords]) => keywords.some((keyword) => name.includes(keyword)));
  if (subtype) return [subtype[0]];
  // Vision is added to chat, not put in its place: `gpt-4o-mini` contains `4o` and gets both.
  return VISION_KEYWORDS.some((keyword) => name.includes(keyword)) ? ['chat', 'vision'] : ['chat'];
}

/** A cloud type decides alone, also when it is empty; only without one does the name decide. */
function getModelCaps(model: string, cloudType?: string) {
  if (cloudType === undefined) return detectCapsByName(model);
  return CAPS_OF_CLOUD_TYPE.get(cloudType.toLowerCase()) ?? [];
}

export function hasCap(model: string, capability: ModelCapability, cloudType?: string) {
  return getModelCaps(model, cloudType).includes(capability);
}

interface GroupOptions {
  cloudTypeOf?: (model: string) => string | undefined;
  /** Models used for this capability, the latest first */
  usageHints?: string[];
}

const collator = new Intl.Collator();

/** What the user last used for a capability comes first, then what fits it, then the rest. */
export function groupAndSort(models: string[], capability: ModelCapability, options: GroupOptions = {}) {
  // Maps a model to its place in the hints, 0 being the latest. Without hints the map is empty.
  const hints = new Map(options.usageHints?.map((model, position) => [model, position]));
  const recommended: string[] = [];
  const others: string[] = [];
  for (const model of models) {
    // A hint outweighs the detected capabilities, so a model that was used before stays
    // recommended even if its type says otherwise.
    const fits = hints.has(model) || hasCap(model, capability, options.cloudTypeOf?.(model));
    (fits ? recommended : others).push(model);
  }
  const positionOf = (model: string) => hints.get(model) ?? Number.MAX_SAFE_INTEGER;
  // Two models without a hint share the same position, so their difference is 0 and the name
  // decides: hints `b`, `a` turn `d, a, c, b` into `b, a, c, d`.
  recommended.sort((a, b) => positionOf(a) - positionOf(b) || collator.compare(a, b));
  others.sort(collator.compare);
  return { recommended, others };
}
