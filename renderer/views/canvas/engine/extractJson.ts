// Models wrap their JSON in thoughts, fences and prose.
import { isRecord } from '#common/loose';

/** The first object or list in a text that is closed again */
function findBalancedJson(text: string): string | undefined {
  const start = text.search(/[{[]/);
  if (start < 0) return undefined;
  const [opening, closing] = text[start] === '{' ? '{}' : '[]';
  let depth = 0;
  let isInString = false;
  for (let at = start; at < text.length; at++) {
    const char = text[at];
    if (char === '"') isInString = !isInString;
    else if (isInString) at += char === '\\' ? 1 : 0;
    else if (char === opening) depth += 1;
    else if (char === closing && --depth === 0) return text.slice(start, at + 1);
  }
  return undefined;
}

function parseReply(raw: string): unknown {
  const spoken = raw.replace(/<think>[\s\S]*?<\/think>/gi, '').trim();
  const text = /```(?:json)?([\s\S]*?)```/i.exec(spoken)?.[1]?.trim() ?? spoken;
  try {
    return JSON.parse(text);
  } catch {
    // there may be words around it
  }
  const quoted = `（原始输出：${raw.slice(0, 120)}...）`;
  const fragment = findBalancedJson(text);
  if (!fragment) throw new Error(`AI 未返回合法的 JSON${quoted}`);
  try {
    return JSON.parse(fragment);
  } catch {
    throw new Error(`AI 返回的 JSON 无法解析${quoted}`);
  }
}

/** The JSON value in a model's reply. The message of a failure is ready to show. */
export function extractJson(raw: unknown, { expect }: { expect?: 'object' | 'array' } = {}): unknown {
  if (!raw || typeof raw !== 'string') throw new Error('AI 未返回任何内容');
  const value = parseReply(raw);
  if (expect === 'object' && !isRecord(value)) throw new Error('AI 返回格式错误：期望 JSON 对象');
  if (expect === 'array' && !Array.isArray(value)) throw new Error('AI 返回格式错误：期望 JSON 数组');
  return value;
}
