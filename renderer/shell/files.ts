import type { OpenDialogOptions } from '#common/files';

/** Paths that the user chose in the system's dialog; none when they cancelled. Fails when no dialog can be shown. */
export async function choosePaths(options: OpenDialogOptions): Promise<string[]> {
  const { canceled, filePaths, error } = await api.dialog.openFile(options);
  if (error) throw new Error(error);
  return canceled ? [] : (filePaths ?? []);
}

/** A file that is dropped beside its target would open in place of the application. */
export function refuseStrayFiles() {
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  addEventListener('dragover', refuse);
  addEventListener('drop', refuse);
}
