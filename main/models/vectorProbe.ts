import { parseRecord } from '#common/loose';
import { normalizeApiBase } from '#common/modelProvider';
import { bearerHeader, hideSecrets, sendRequest } from '#main/core/http';
import { isTimeLimit } from '#main/core/timeLimit';

const LIMIT_MS = 15_000;
/** A wrong address may answer with a whole web page. */
const SHOWN_CHARACTERS = 300;

/** Has a service embed one word. Takes the form's values, so it works before they are saved. */
export async function testVectorEndpoint(apiBase: string, apiKey: string, model: string, limitMs = LIMIT_MS) {
  const response = await sendRequest(`${normalizeApiBase(apiBase)}/embeddings`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...bearerHeader(apiKey) },
    body: JSON.stringify({ model, input: ['test'] }),
    timeoutMs: limitMs,
  }).catch(failToReach);
  const text = await response.text().catch(failToReach);
  if (!response.ok) throw new Error(`${response.status}: ${hideSecrets(text, [apiKey]).slice(0, SHOWN_CHARACTERS)}`);

  const data = parseRecord(text)?.data;
  const embedding: unknown = Array.isArray(data) && data[0]?.embedding;
  if (!Array.isArray(embedding) || !embedding.length) throw new Error('返回格式异常');
  return { dimension: embedding.length };
}

function failToReach(error: unknown): never {
  throw new Error(`${isTimeLimit(error) ? '请求超时' : '无法连接服务'}，请检查网络连接和 API 地址`);
}
