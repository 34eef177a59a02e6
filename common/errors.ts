/** The message of whatever was thrown; `fallback` where it has none. */
export function messageOf(error: unknown, fallback = ''): string {
  return (error instanceof Error ? error.message : String(error ?? '')) || fallback;
}

/** What a start writes into the record of paid work that the last run did not finish. The pages' error map knows it. */
export const INTERRUPTED = '应用上次异常关闭，任务未完成';
