// What the user reads of a run.
import type { ImageGenProgressEvent } from '#common/records/imageGeneration';
import { paidPictureMessage, translateError } from '#shell/errorMessages';

export function progressText(event: ImageGenProgressEvent): string {
  const { completed, total } = event;
  switch (event.type) {
    case 'start':
      return `准备生成 ${total} 张...`;
    case 'generating':
      // completed counts the finished pictures, so the one in work is the next: with 0 of 4
      // completed the text says 1/4.
      return `生成中 ${completed + 1}/${total}`;
    case 'completed':
      return `已完成 ${completed}/${total}`;
    case 'error':
      return `第 ${event.index + 1} 张失败`;
    case 'done':
      return '处理结果中...';
  }
}

/** `tokenLabel` is what the site calls its currency. */
export function classifyError(text: string, tokenLabel: string): string {
  // The order matters, as the first match wins: the narrow causes stand before broad words such as
  // "mask" or "size". Patterns are in lower case because they are tested against the lowered text.
  const rules: [RegExp, string][] = [
    [/401|unauthorized|api key/, '鉴权失败：请检查 API Key 或云端登录状态'],
    [/402|insufficient|balance|payment/, `${tokenLabel}不足或付费失败`],
    [/429|rate limit|too many/, '请求过于频繁，稍后重试'],
    [
      /not support|unsupported|not found.*model|model.*not found/s,
      '当前模型不支持局部重绘，请切换支持 /images/edits 的模型',
    ],
    [/mask/, 'mask 参数无效或模型不支持 mask'],
    [/size|dimension|resolution/, '尺寸不被模型支持，请尝试调整尺寸或先裁剪'],
    [/timeout|timed out/, '请求超时，请重试或检查网络'],
    [/network|fetch failed|econnrefused|enotfound/, '网络错误，请检查连接'],
    [/cloud login/, '未登录云端服务'],
  ];
  const lowered = text.toLowerCase();
  // Messages about pictures already paid for come first and see the original text. A failed
  // download that contains "fetch failed" would otherwise be told as a plain network error.
  return paidPictureMessage(text) ?? rules.find(([pattern]) => pattern.test(lowered))?.[1] ?? translateError(text);
}
