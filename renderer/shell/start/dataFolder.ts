const OWN_FOLDER = 'trellisk';

/** The data directory for a folder that the user picked: one of our own inside it, unless it is one already. */
export function dataFolderIn(picked: string): string {
  if (/[\\/]trellisk$/.test(picked)) return picked;
  const separator = picked.includes('\\') ? '\\' : '/';
  return picked.replace(/[\\/]+$/, '') + separator + OWN_FOLDER;
}
