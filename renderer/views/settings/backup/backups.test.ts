/*
 * Checks the text shown when a backup fails: a full disk is explained, while any other message in
 * the cases keeps its path. The store is real and the back end a stub that fails only for 'full'.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { useBackupStore } from './backups';

test.each([
  { reason: 'ENOSPC: no space left on device, write', shown: '磁盘空间不足，请清理后重试' },
  { reason: 'database or disk is full', shown: '磁盘空间不足，请清理后重试' },
  { reason: '无法读取 D:\\图：EACCES: permission denied', shown: '无法读取 D:\\图：EACCES: permission denied' },
])('a backup that fails with "$reason" says what to do, and loses no name of a file', async ({ reason, shown }) => {
  const invoke = async (operation: string) => {
    if (operation === 'full') throw new Error(reason);
  };
  vi.stubGlobal('api', { backup: { invoke, onProgress() {}, onAutoEnded() {} } });
  // endTask calls this even when no frame was requested.
  vi.stubGlobal('cancelAnimationFrame', () => {});
  setActivePinia(createPinia());
  const store = useBackupStore();
  // attachPanel registers a dispose hook, hence the scope. Without it the panel would not count as
  // shown, and the failure would go to a toast instead of result.
  effectScope().run(store.attachPanel);
  await store.doBackup('full');
  expect(store.result?.text).toBe(`备份失败: ${shown}`);
});
