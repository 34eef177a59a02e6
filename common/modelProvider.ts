/** A model service that the user set up. */
export interface ModelProvider {
  id: string;
  name: string;
  /** `duomi` has an image interface of its own; chat treats all alike. */
  type: 'openai_compatible' | 'openai' | 'duomi';
  /** Always as `normalizeApiBase` gives it. */
  api_base: string;
  api_key: string;
  models: string[];
  /** Set in the body of image requests, before the patch. */
  custom_params: CustomParam[];
  /** Laid over the body of image requests, with the last word. */
  request_override_patch: Record<string, unknown>;
  created_at: string;
  updated_at: string;
}

export interface CustomParam {
  name: string;
  value: string;
}

export type ModelProviderInput = Pick<ModelProvider, 'name' | 'type' | 'api_base' | 'api_key'> &
  Partial<Pick<ModelProvider, 'models' | 'custom_params' | 'request_override_patch'>>;

/**
 * The base address of a service's interface: "/v1" is added unless a version stands in it already. Documentations show
 * the whole address of one call, so that is what people paste.
 */
export function normalizeApiBase(url: string | null | undefined): string {
  const base = String(url ?? '')
    .trim()
    .replace(/(\/chat\/completions|\/embeddings|\/)+$/i, '');
  return !base || /\/v\d+[a-z]*(\/|$)/i.test(base) ? base : `${base}/v1`;
}
