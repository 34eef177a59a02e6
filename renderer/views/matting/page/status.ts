import type { MattingTaskEntry } from '../mattingStore';

export const STATUSES = {
  uploading: { label: '上传中', tone: 'warning' },
  downloading: { label: '下载中', tone: 'warning' },
  completed: { label: '完成', tone: 'success' },
  failed: { label: '失败', tone: 'error' },
} as const;

export const hasEnded = ({ status }: MattingTaskEntry) => status === 'completed' || status === 'failed';
