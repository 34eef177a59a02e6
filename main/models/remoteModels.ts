import { messageOf } from '#common/errors';
import { normalizeApiBase } from '#common/modelProvider';
import { bearerHeader, hideSecrets, sendRequest } from '#main/core/http';
import { isTimeLimit } from '#main/core/timeLimit';

const LIMIT_MS = 15_000;
const KEY_REFUSED = '认证失败';

/** The ids of the models that a service offers. Takes the form's values, so it works before the service is saved. */
export async function fetchRemoteModels(apiBase: string, apiKey: string, limitMs = LIMIT_MS): Promise<string[]> {
  const base = normalizeApiBase(apiBase);
  const candidates = new Set([base, base.replace(/\/v\d+[a-z]*$/i, '')]);
  let lastNote = '无法获取模型列表';
  for (const candidate of candidates) {
    const answer = await askForModels(`${candidate}/models`, apiKey, limitMs);
    if (Array.isArray(answer)) return answer;
    if (!lastNote.startsWith(KEY_REFUSED)) lastNote = answer; // who refuses the key was the right address
  }
  throw new Error(hideSecrets(lastNote, [apiKey]));
}

interface ModelsAnswer {
  data?: { id?: string }[];
  error?: { message?: string };
  message?: string;
}

/** The model ids, or a note for the user that says why there are none. */
async function askForModels(url: string, apiKey: string, timeoutMs: number): Promise<string[] | string> {
  const notJson = `${url} 返回了非 JSON 响应，请检查 API 地址`;
  const refusal = (text: string) => `${KEY_REFUSED}: ${text}，请检查 API 密钥`;
  try {
    const response = await sendRequest(url, { headers: bearerHeader(apiKey), timeoutMs });
    if (!response.headers.get('content-type')?.includes('json')) {
      await response.body?.cancel();
      return response.status === 401 ? refusal('HTTP 401') : notJson;
    }
    const body = (await response.json()) as ModelsAnswer;
    if (response.ok) return (body.data ?? []).flatMap(({ id }) => id || []).sort();
    const text = body.error?.message || body.message || `HTTP ${response.status}`;
    return response.status === 401 ? refusal(text) : `${response.status}: ${text}`;
  } catch (error) {
    if (isTimeLimit(error)) return '请求超时，请检查网络连接和 API 地址';
    if (error instanceof SyntaxError) return notJson;
    if (error instanceof TypeError) return '无法连接服务，请检查网络连接和 API 地址'; // nobody answers, or it is no address
    return messageOf(error, '未知错误');
  }
}
