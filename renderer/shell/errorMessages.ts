// Turns the technical text of an error into one sentence that tells the user what went wrong and what to do.

/** Fragments of an error text and what to say for each. The first row that matches wins. */
type ErrorMap = [fragment: string | RegExp, message: string][];

const TASK_TIMED_OUT = '生图超时，图片可能仍会计费，请先查看服务商记录';

/** Such pictures are paid for, or may be. The cause, which the text names too, would have the user try again. */
const PAID_PICTURES: ErrorMap = [
  ['图片下载失败', '图片下载失败，URL 已保留可手动复制访问'],
  ['下载结果图失败', '抠图已完成，但结果图下载失败，请检查网络'],
  ['任务超时（', TASK_TIMED_OUT],
  ['Image generation timed out', TASK_TIMED_OUT],
  ['任务不存在或已过期', '服务商已不保留该任务，图片可能已计费，请先查看服务商记录'],
  ['应用上次异常关闭', '应用关闭时任务尚未完成，可能已计费，请先查看服务商记录'],
];

const FULL_DISK: ErrorMap = [[/ENOSPC|database or disk is full/, '磁盘空间不足，请清理后重试']];

const ERROR_MAP: ErrorMap = [
  ...PAID_PICTURES,
  ['Insufficient token balance', 'Token 余额不足，请联系管理员充值'],
  ['Insufficient credit balance', '积分余额不足，请联系管理员充值'],
  ['Cloud login required', '请先登录云端账号'],
  ['Custom provider is disabled by admin', '管理员已禁用自定义服务商'],
  ['You do not have access to this model', '您没有该模型的使用权限'],
  ['Model not found', '模型未找到'],
  ['Provider disabled', '服务商已禁用'],
  [/(API error |服务器错误 \()524/, '请求超时，请稍后重试'],
  [/(API error |服务器错误 \()502/, '服务器错误，请稍后重试'],
  [/(API error |服务器错误 \()503/, '服务不可用，请稍后重试'],
  [/(API error |服务器错误 \()504/, '网关超时，请稍后重试'],
  ['ETIMEDOUT', '请求超时，请检查网络后重试'],
  ['ECONNRESET', '连接被重置，请重试'],
  ['ECONNREFUSED', '连接被拒绝，请检查网络或服务器状态'],
  ['ENETUNREACH', '网络不可达，请检查网络连接'],
  ['EAI_AGAIN', 'DNS 解析失败，请检查网络'],
  ['UND_ERR_CONNECT_TIMEOUT', '连接超时，请检查网络后重试'],
  ['UND_ERR_HEADERS_TIMEOUT', '服务器响应超时，请重试'],
  ['UND_ERR_BODY_TIMEOUT', '数据读取超时，请重试'],
  ['UND_ERR_SOCKET', '连接中断，请重试'],
  ['socket hang up', '连接中断，请重试'],
  ['fetch failed', '网络请求失败，请检查网络后重试'],
  [
    'Upstream request failed',
    '上游模型拒绝当前请求，常见原因：尺寸比例过于极端、短边太小或模型暂时不可用，请换用预设比例或稍后重试',
  ],
  ['Upstream error', '上游模型返回错误，请稍后重试或更换模型'],
  ['Upstream service temporarily unavailable', '上游服务暂时不可用，请稍后重试'],
  ['Upstream service unavailable', '上游服务暂时不可用，请稍后重试'],
  ['Service Unavailable', '服务暂时不可用，请稍后重试'],
  ['Service unavailable', '服务暂时不可用，请稍后重试'],
  ['Bad Gateway', '上游网关错误（502），请稍后重试'],
  ['Gateway Timeout', '上游网关超时（504），请稍后重试'],
  ['Too Many Requests', '请求过于频繁，请稍后重试'],
  ['rate_limit_exceeded', '请求频率超限，请稍后重试'],
  ['rate limit', '请求频率超限，请稍后重试'],
  [
    /context_length_exceeded|exceed_context_size|Context size has been exceeded/,
    '内容长度超出模型上限，请缩短提示词或参考图数量',
  ],
  ['content_filter', '内容被安全策略拦截，请调整提示词'],
  ['safety system', '内容被安全策略拦截，请调整提示词'],
  ['invalid_api_key', 'API Key 无效或已过期，请检查服务商配置'],
  ['invalid_request_error', '请求参数无效，请检查模型/尺寸/参考图设置'],
  ['model_not_found', '模型未找到，请确认服务商已配置该模型'],
  ['invalid size', '尺寸不受模型支持，请改用预设比例'],
  ['size is not supported', '尺寸不受模型支持，请改用预设比例'],
  ['请求超时', '请求超时，请检查网络后重试'],
  ['生图并发等待超时', '当前生图任务过多，请稍后重试'],
  ['多米 API 提交失败', '多米服务暂时不可用，请稍后重试或更换模型'],
  ['多米 API 持续不可用', '多米服务持续不可用，请稍后重试或更换模型'],
  ['多米 API 鉴权失败', '多米 API Key 无效或已过期，请检查服务商配置'],
  ['多米 API 任务失败', '多米任务失败，请稍后重试或更换提示词'],
  [
    'Synchronous requests are not supported',
    '多米服务商类型配置错误（需为「多米 API」），请联系管理员在云端「云端服务商」修正',
  ],
  ['云端生图响应解析失败', '云端服务响应异常，请稍后重试'],
  ['Image API 响应解析失败', '生图服务响应异常，请稍后重试'],
  ['Failed to load image', '图片无法读取，文件可能已损坏'],
  ['服务商未返回', '服务商未返回图片，请重试或更换模型'],
  ['Model provider not found', '所选模型服务已不存在，请重新选择模型'],
  ['aborted due to timeout', '请求超时，请检查网络后重试'],
  [/(Timed out|Request timeout) after/, '请求超时，请检查网络后重试'],
  [/(^|[：（])terminated/, '连接中断，请重试'], // not an account that a service has terminated
  ['_REFRESH_HTTP_', '服务暂时不可用，请稍后重试'], // in records of earlier versions
  ['No SKILL.md found in archive', '下载的压缩包里没有 SKILL.md，不是可用的技能'],
  ['not a zip file', '下载的文件不是有效的压缩包'],
  ['Failed to parse download response', '技能市场没有给出可下载的文件，请稍后重试'],
  ['API returned JSON but no download URL', '技能市场没有给出可下载的文件，请稍后重试'],
  ['Download failed: 404', '技能文件已不存在，请换一个技能'],
  ['Download failed', '下载失败，请稍后重试'],
  ['NOT NULL constraint failed: skills.name', '缺少名称'],
  ['ENOENT: no such file or directory', '文件或文件夹不存在，可能已被移动或删除'],
  ['EACCES: permission denied', '没有访问该文件或文件夹的权限'],
  ['EPERM: operation not permitted', '没有访问该文件或文件夹的权限'],
  ...FULL_DISK,
];

function knownMessage(text: string, map = ERROR_MAP) {
  const isIn = (fragment: string | RegExp) =>
    typeof fragment === 'string' ? text.includes(fragment) : fragment.test(text);
  return map.find(([fragment]) => isIn(fragment))?.[1];
}

/** For those who explain causes in their own words: what stands above any cause */
export const paidPictureMessage = (text: string) => knownMessage(text, PAID_PICTURES);

/** For reasons that name files, which `translateError` leaves out: only a full disk is explained. */
export const explainFullDisk = (reason = '') => knownMessage(reason, FULL_DISK) ?? reason;

/** The service's own sentence inside "LLM API error 400: {…}", when there is one. */
function unwrap(text: string) {
  const body = /(?:LLM|Image) API error \d+: (.*)/s.exec(text)?.[1];
  if (!body) return undefined;
  try {
    const [parsed] = [JSON.parse(body)].flat() as ({ error?: unknown; message?: unknown } | null)[]; // some send a list
    const inner = (parsed?.error as { message?: unknown } | undefined)?.message || parsed?.error || parsed?.message;
    return typeof inner === 'string' && inner ? inner : undefined;
  } catch {
    return undefined;
  }
}

export function translateError(text?: string | null) {
  if (!text) return '操作失败';
  // Services for chat and vectors give everything that they refuse this type, and others do so for a key. Their sentence
  // says more.
  const isBareType = /LLM API error|向量化|API error 401/.test(text);
  const known = knownMessage(isBareType ? text.replaceAll('invalid_request_error', '') : text);
  if (known) return known;
  const inner = unwrap(text);
  return inner ? (knownMessage(inner) ?? inner) : text;
}
