// What a run tells the window that started it.
import type { AskingWindow } from '#common/protocol/operations';
import type { VectorizeProgress } from '#common/records/knowledge';
import { describeFetchError } from '#main/core/http';
import { EmbeddingUnavailableError } from '../embedding';

export type Count = Pick<VectorizeProgress, 'current' | 'total'>;
export type Progress = ReturnType<typeof progressOf>;

/**
 * Only an unavailable service brings a code of its own.
 */
const codeOf = (error: unknown) => (error instanceof EmbeddingUnavailableError ? error.code : 'GENERIC');

export function progressOf(window: AskingWindow, knowledgeBaseId: string) {
  // `more` is spread last and so replaces the zeros; without a count the window gets 0/0.
  const send = (status: VectorizeProgress['status'], message: string, more?: Partial<VectorizeProgress>) =>
    window.push('vectorize:progress', { knowledgeBaseId, status, current: 0, total: 0, message, ...more });

  return {
    chunking: () => send('chunking', '正在分块文档...'),
    skipped(name: string) {
      const message = `已跳过：${name || '该文档'}未提取到可向量化文字，文档内图片内容当前不会被向量化`;
      send('skipped', message, { errorCode: 'NO_EXTRACTABLE_TEXT' });
    },
    embedding: (count: Count) => send('embedding', `正在向量化 ${count.current}/${count.total} 个分块...`, count),
    waiting: (count?: Count) => send('embedding', '向量服务暂时不可用，稍后自动重试...', count),
    // The status stays at embedding because further batches may follow. The reason is cut to 120
    // characters, the prefix not counted.
    batchFailed(error: unknown, count: Count) {
      const message = `向量化批次失败: ${describeFetchError(error).slice(0, 120)}`;
      send('embedding', message, { ...count, errorCode: codeOf(error) });
    },
    // Every chunk has been tried, so current equals total even where vectors lack: with 25 of 45
    // embedded it says 45/45, and only the message tells of the 25.
    done: (total: number, embedded: number) =>
      send('done', `完成：${total} 个分块，${embedded} 个已向量化`, { current: total, total }),
    // This count is of vectors, while that of embedding is of chunks tried, so the number can fall
    // at the end: 25/25 tried, then 24/25 embedded.
    refused(error: unknown, count: Count) {
      const message = `已向量化 ${count.current}/${count.total} 个分块，有文本被向量服务拒绝: ${describeFetchError(error)}`;
      send('error', message, { ...count, errorCode: 'GENERIC' });
    },
    /** The service is not to be had: before the document was touched, or after `count` of its chunks. */
    unavailable: (error: unknown, count?: Count) =>
      send('error', describeFetchError(error) || '向量服务不可用', { ...count, errorCode: codeOf(error) }),
    failed: (error: unknown) => send('error', `向量化失败: ${describeFetchError(error)}`, { errorCode: 'GENERIC' }),
  };
}
