// Copying that tells its outcome in a toast.
import { showToast } from './controls/overlays/toast';

/** A stored picture, by the path that its record holds */
export async function copyImage(path: string) {
  try {
    const { success, error = '' } = await api.clipboard.writeImage(path);
    if (success) showToast('已复制到剪贴板', { kind: 'success' });
    else showToast(`复制失败: ${error}`, { kind: 'error' });
  } catch {
    showToast('复制失败', { kind: 'error' });
  }
}

export async function copyText(text: string) {
  if (!text) return;
  try {
    await navigator.clipboard.writeText(text);
    showToast('已复制', { kind: 'success' });
  } catch {
    showToast('复制失败', { kind: 'error' });
  }
}
