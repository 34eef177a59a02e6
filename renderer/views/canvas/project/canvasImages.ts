// A picture on a canvas is a data URL, or a path relative to the data directory.

export interface StoredFiles {
  getDataDir(): Promise<string>;
  readFileBase64(absolutePath: string): Promise<string>;
}

export const STORED_FILES: StoredFiles = {
  getDataDir: () => api.dataDir.get(),
  readFileBase64: (path) => api.chat.invoke('readFileBase64', path),
};

export function inferImageMime(path: string): string {
  const ext = /\.([^.?#]*)[^.]*$/.exec(path)?.[1]?.toLowerCase();
  if (ext === 'jpg' || ext === 'jpeg') return 'image/jpeg';
  if (ext === 'svg') return 'image/svg+xml';
  return ext === 'webp' || ext === 'gif' ? `image/${ext}` : 'image/png';
}

/** The picture as a data URL */
async function readCanvasImage(image: string, files: StoredFiles): Promise<string> {
  if (image.startsWith('data:')) return image;
  const content = await files.readFileBase64(`${await files.getDataDir()}/${image}`);
  return `data:${inferImageMime(image)};base64,${content}`;
}

/** The data URLs of those that can be read, in order, and how many could not */
export async function resolveRefImages(images: string[], files: StoredFiles) {
  const dataUrls: string[] = [];
  let failed = 0;
  for (const image of images.filter(Boolean)) {
    try {
      dataUrls.push(await readCanvasImage(image, files));
    } catch (error) {
      console.warn('[Canvas] 读取参考图失败，已跳过:', image, error);
      failed += 1;
    }
  }
  return { dataUrls, failed };
}
