import type { ModelProvider } from '#common/modelProvider';

export type ProviderType = ModelProvider['type'];

/** Where keys of the relay service go. A build without such an address leaves it to the user. */
const duomiBase = runtimeConfig.duomiApiBase ?? '';
const duomiHost = URL.canParse(duomiBase) ? new URL(duomiBase).hostname : '';

export const PROVIDER_TYPES: { type: ProviderType; label: string; text: string }[] = [
  {
    type: 'openai_compatible',
    label: 'OpenAI 兼容',
    text: '适用于兼容 OpenAI API 格式的第三方服务，如 DeepSeek、通义千问、Moonshot、Ollama 等本地或云端模型。',
  },
  {
    type: 'openai',
    label: 'OpenAI',
    text: '直接对接 OpenAI 官方 API，支持 GPT-4o、GPT-4o-mini 等模型，需使用官方 API Key。',
  },
  {
    type: 'duomi',
    label: '多米 API',
    text: `${duomiHost}中转服务，仅支持图片生成（gpt-image-2 异步路径）。提交后内部轮询任务直至完成。不支持参考图（多米只接受图片 URL）与单次多图。`,
  },
];

export const DEFAULT_API_BASE: Partial<Record<ProviderType, string>> = { duomi: duomiBase };

/** Services that offer no list of their models */
export const FIXED_MODELS: Partial<Record<ProviderType, string[]>> = { duomi: ['gpt-image-2'] };
