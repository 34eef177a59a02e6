// What the form of a model service holds, and how it becomes a record and comes from one.
import { isRecord } from '#common/loose';
import type { CustomParam, ModelProvider, ModelProviderInput } from '#common/modelProvider';
import { explainJsonError } from '#shell/jsonObject';
import { DEFAULT_API_BASE, FIXED_MODELS, PROVIDER_TYPES, type ProviderType } from './providerTypes';

interface ProviderForm {
  name: string;
  type: ProviderType;
  api_base: string;
  api_key: string;
  /** What the service offers, as far as it is known */
  offered: string[];
  /** In the order in which they were ticked */
  ticked: string[];
  /** Typed by hand, separated by commas; counts when none is ticked */
  typed: string;
  params: CustomParam[];
  /** A JSON object, or empty */
  patch: string;
}

/** The form for a new service, or for one that exists. */
export function createForm(provider?: ModelProvider): ProviderForm {
  const { name = '', api_base = '', api_key = '', models = [] } = provider ?? {};
  const params = Array.isArray(provider?.custom_params) ? provider.custom_params : [];
  const patch = provider?.request_override_patch ?? {};
  const form: ProviderForm = {
    name,
    type: PROVIDER_TYPES.find(({ type }) => type === provider?.type)?.type ?? 'openai_compatible',
    api_base,
    api_key,
    offered: [...models],
    ticked: [...models],
    typed: '',
    params: params.map((param) => ({ name: String(param.name ?? ''), value: String(param.value ?? '') })),
    patch: Object.keys(patch).length ? JSON.stringify(patch, null, 2) : '',
  };
  adoptType(form);
  return form;
}

/** Fills in what the chosen type brings along. Another choice later takes none of it back. */
export function adoptType(form: ProviderForm): void {
  if (!form.api_base.trim()) form.api_base = DEFAULT_API_BASE[form.type] || form.api_base;
  const fixed = FIXED_MODELS[form.type];
  if (fixed) Object.assign(form, { ticked: [...fixed], offered: [], typed: '' });
}

export function findPatchError(text: string): string {
  if (!text.trim()) return '';
  try {
    const patch: unknown = JSON.parse(text);
    return isRecord(patch) ? '' : '必须是 JSON 对象（{} 形式）';
  } catch (error) {
    return `JSON 解析失败: ${explainJsonError(error)}`;
  }
}

export function toInput(form: ProviderForm): ModelProviderInput {
  const typed = form.typed
    .split(/[,，]/) // an input method for Chinese types the wide one
    .map((id) => id.trim())
    .filter(Boolean);
  return {
    name: form.name,
    type: form.type,
    api_base: form.api_base,
    api_key: form.api_key,
    models: form.ticked.length ? form.ticked : typed,
    custom_params: form.params.map(({ name, value }) => ({ name: name.trim(), value })).filter(({ name }) => name),
    request_override_patch: form.patch.trim() ? JSON.parse(form.patch) : {},
  };
}
