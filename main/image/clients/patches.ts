// The fields that a user gave a service, laid over what a client has built.
import type { ModelProvider } from '#common/modelProvider';

/** The parts of a form that hold its files. */
const FORM_RESERVED_KEYS = ['image', 'images', 'mask'];

type Patched = Pick<ModelProvider, 'custom_params' | 'request_override_patch'>;
type Body = Record<string, unknown> | FormData;

/** In the order in which they are set: the later one wins. */
export function patchesOf({ custom_params, request_override_patch }: Patched): [name: string, value: unknown][] {
  const given = custom_params.filter(({ name, value }) => name && value);
  return [
    ...given.map(({ name, value }): [string, unknown] => [name, coerceParamValue(value)]),
    ...Object.entries(request_override_patch),
  ];
}

export function applyProviderPatches(body: Body, provider: Patched): void {
  for (const [name, value] of patchesOf(provider)) setBodyField(body, name, value);
}

/** A field that exists is replaced where it stands. */
export function setBodyField(body: Body, name: string, value: unknown): void {
  if (!(body instanceof FormData)) body[name] = value;
  else if (FORM_RESERVED_KEYS.includes(name)) {
    console.warn(`[ImageGen] "${name}" is a reserved multipart field (reference image or mask) and is not set`);
  } else if (value !== null) body.set(name, typeof value === 'object' ? JSON.stringify(value) : String(value));
}

/** Custom parameters are typed as text, and sent as what they look like. */
function coerceParamValue(text: string): unknown {
  const trimmed = text.trim();
  if (!trimmed) return '';
  if (/^-?\d+(\.\d+)?$/.test(trimmed)) return Number(trimmed);
  try {
    return /^(true$|false$|[{[])/.test(trimmed) ? JSON.parse(trimmed) : text;
  } catch {
    return text;
  }
}
