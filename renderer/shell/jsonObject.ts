import { isRecord } from '#common/loose';

/** JSON from the user. The message of a failure is ready to show. */
export function parseJson(text: string, label: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${label}不是有效的 JSON：${explainJsonError(error)}`);
  }
}

/** What the user typed as a JSON object; empty text counts as `{}`. */
export function parseJsonObject(text: string, label: string): Record<string, unknown> {
  const value = parseJson(text.trim() || '{}', label);
  if (!isRecord(value)) {
    throw new Error(`${label}应当是写在 { } 里的 JSON 对象`);
  }
  return value;
}

/** The browser names the place, or what it stumbled over, or neither. */
export function explainJsonError(error: unknown): string {
  const { message } = error as Error;
  const [, line, column] = /line (\d+) column (\d+)/.exec(message) ?? [];
  if (line) return `第 ${line} 行第 ${column} 个字符处有误`;
  const [, token] = /^Unexpected token '?(.+?)'?, /.exec(message) ?? [];
  return token ? `“${token}”出现在不该出现的位置` : '内容不完整';
}
