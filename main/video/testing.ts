import type { ReportedVideoTask } from '#common/records/videoGeneration';

/** A task whose video, of five bytes, lies at the address. It names six, which counts only where no length comes. */
export function finishedTask(id: string, address: string, more: ReportedVideoTask = {}): ReportedVideoTask {
  return { id, model_name: '海风', status: 'completed', result: { storage_url: address, file_size: 6 }, ...more };
}

export const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
