/** Tried in this order; the language models come last, because their short words occur in every other name too. */
const KEYWORDS: [kind: string, keywords: string[]][] = [
  ['嵌入模型', ['embedding', 'embed', 'bge', 'e5-', 'text-embedding']],
  ['语音/音频', ['tts', 'whisper', 'audio', 'speech', 'asr']],
  ['代码模型', ['code', 'codex', 'coder', 'starcoder', 'codellama']],
  ['重排序', ['rerank', 'reranker']],
  ['图片生成', ['image', 'dall-e', 'flux', 'stable-diffusion', 'sdxl', 'cogview', 'wanx', 'kolors']],
  ['视觉/多模态', ['vision', '-vl', 'vl-', 'multimodal', '4o', 'omni']],
  [
    '语言模型',
    [
      'gpt',
      'claude',
      'qwen',
      'glm',
      'kimi',
      'deepseek',
      'llama',
      'mistral',
      'gemma',
      'yi-',
      'baichuan',
      'internlm',
      'chat',
      'turbo',
      'lite',
      'plus',
      'pro',
      'max',
      'sonnet',
      'opus',
      'haiku',
    ],
  ],
];

const OTHER = '其他';
const SHOWN = ['语言模型', '视觉/多模态', '图片生成', '嵌入模型', '语音/音频', '代码模型', '重排序', OTHER];

function categorizeModel(id: string): string {
  const name = id.toLowerCase();
  return KEYWORDS.find(([, keywords]) => keywords.some((keyword) => name.includes(keyword)))?.[0] ?? OTHER;
}

/** The models of a service by what they are for, each kind sorted; kinds without a model are left out. */
export function groupByKind(ids: string[]): { kind: string; ids: string[] }[] {
  const groups = new Map<string, string[]>(SHOWN.map((kind) => [kind, []]));
  for (const id of [...ids].sort()) groups.get(categorizeModel(id))?.push(id);
  return [...groups].map(([kind, members]) => ({ kind, ids: members })).filter((group) => group.ids.length > 0);
}
