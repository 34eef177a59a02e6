/** Shows the project's files in the file manager. Answers what to tell the user when that fails. */
export async function openProjectImageDir(projectId: string): Promise<string | undefined> {
  const reply = await api.canvas
    .invoke('openProjectImageDir', projectId)
    .catch((error: Error) => ({ success: false, error: error.message }));
  return reply.success ? undefined : `打开失败：${reply.error || '未知错误'}`;
}
